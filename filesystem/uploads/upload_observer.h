// Hears what becomes of one file's unsent content. No upload depends on it, but for OnPick. Each
// function may be called from any thread, by a caller that holds no lock of the node.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "common/aerror.h"
#include "common/records.h"

class FileUpload;

class UploadObserver {
 public:
  using Maker = std::unique_ptr<UploadObserver> (*)(FileUpload& node);
  // Gives each node of the process its observer when that first has something to hear. Null, as at
  // first, for none; it stays once it is set.
  static inline std::atomic<Maker> maker = nullptr;
  // The user has given up the upload of a path. It may be of an earlier mount, so that no node
  // stands for it. Whether anything was kept of it. Null and set as the maker.
  using CancelListener = bool (*)(const std::string& path);
  static inline std::atomic<CancelListener> on_cancel = nullptr;

  virtual ~UploadObserver() = default;

  // A program writes. Nothing: the cache takes it, once no upload reads the file.
  virtual std::optional<AERROR> OnWrite(const _WRITEDATA& /*request*/) { return std::nullopt; }
  // Closed content is about to be queued, for the first time or again.
  virtual void OnQueue() {}
  // Around all attempts of a queued upload. False: nothing may be sent.
  virtual bool OnPick(unsigned long long /*job_seq*/) { return true; }
  virtual void OnEnd(unsigned long long /*job_seq*/, AERROR /*result*/) {}
  // An upload without a job has landed.
  virtual void OnUploadedNow() {}
  // No upload is due any more: its job was dropped for good, or a close has left nothing to send.
  virtual void OnIdle() {}
  // The unmount is about to abort the uploads.
  virtual void OnAbort() {}
  virtual void OnDelete() {}
  // The node, which may be a folder, has left `old_path`. An UploadHold keeps uploads off.
  virtual void OnRename(const std::string& /*old_path*/) {}
  // The next upload overwrites the server's copy of that file.
  virtual void OnReplace(FileUpload& /*replaced*/) {}
};
