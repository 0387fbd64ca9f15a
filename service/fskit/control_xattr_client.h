#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <string>

#include "common/deadline.h"
#include "service/fskit/tsfsctl.h"

// The way to a volume's extended attributes. The first three answer 0 or an errno.
struct XattrBackend {
  std::function<int(const std::string& path, const std::string& name, std::string_view value)> set;
  std::function<int(const std::string& path, const std::string& name, std::string& value)> get;
  std::function<int(const std::string& path, const std::string& name)> remove;
  std::function<void(std::chrono::milliseconds)> sleep;
};

XattrBackend LibcXattrBackend();

// The service's side of the control channel (tsfsctl.h) to one volume. Any thread; requests
// overlap. Like any access to a volume, a call blocks for as long as the extension is stuck.
class ControlXattrClient {
 public:
  struct Reply {
    // kNoSession: the request could not be written, or the extension doesn't know it.
    // kExtensionBusy: it has too many. kNoAnswer: the reply is unreadable. kTimedOut: it is late.
    int result = 0;
    std::string text;
    tsfsctl::RequestId id = 0;
  };

  ControlXattrClient(std::string volume, XattrBackend backend)
      : volume_(std::move(volume)), backend_(std::move(backend)) {}

  Reply Request(std::string_view payload, std::chrono::milliseconds time_limit);

  // Takes the events that the extension has queued. kNoAnswer when they don't fit into the slot,
  // kNoSession for any other failure.
  int DrainEvents(std::string& text) const;

 private:
  static int MapSetErrno(int error);
  int WriteRequest(tsfsctl::RequestId id, std::string_view payload) const;
  int ReadReply(tsfsctl::RequestId id, Deadline deadline, std::string& text) const;
  std::optional<std::string> ReadChunks(tsfsctl::RequestId id,
                                        std::string_view manifest_text) const;
  void Release(const std::string& slot) const;

  const std::string volume_;
  const XattrBackend backend_;
  std::atomic<tsfsctl::RequestId> last_id_ = 0;
};
