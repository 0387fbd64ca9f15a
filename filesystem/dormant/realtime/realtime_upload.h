// An upload that reads a file while a program writes it. Nothing starts one so far: its sender
// attaches the buffer, sends from it, sets the state UPLOADED or FAILED, and clears it. For every
// wait it counts as an UploadNow.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "filesystem/operations/file_operation.h"
#include "filesystem/uploads/upload_observer.h"

struct IRealtimeBuffer;

class RealtimeUpload final : public UploadObserver {
 public:
  // From the first call on all files have one. Not for a process with an upload spool.
  static RealtimeUpload& Of(FileOperation& node);

  explicit RealtimeUpload(FileOperation& node) : node_(node) {}

  // Closing `handle` aborts the upload. Refused while the node has another job.
  bool AttachEvCache(std::shared_ptr<IRealtimeBuffer> buffer,
                     std::shared_ptr<_FS_HANDLE_EXT> handle);
  void ClearEvCache();
  // Leaves the content to an ordinary upload; refused when the cache lacks some of it.
  bool DemoteRealtimeUpload();

  std::optional<AERROR> OnWrite(const _WRITEDATA& request) override;

 private:
  std::shared_ptr<IRealtimeBuffer> GetEvCache();
  AERROR WriteToBuffer(const std::shared_ptr<IRealtimeBuffer>& buffer, _WRITEDATA& request);
  AERROR WaitForReader(const _FS_HANDLE& handle, const std::function<bool()>& busy,
                       const char* label);

  FileOperation& node_;
  std::mutex lock_;  // Taken before the locks of the node, but for that of its changes.
  std::shared_ptr<IRealtimeBuffer> buffer_;
  bool tee_intact_ = false;  // Whether the cache has got every byte that the buffer has.
};
