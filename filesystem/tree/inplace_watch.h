#pragma once

#include <memory>
#include <string>
#include <utility>

#include "common/async_obj.h"
#include "common/protocol.h"
#include "filesystem/serverops/whose.h"
#include "platform/clock.h"

class File;

// A server that writes uploads into the file itself may apply the buffered writes of a failed one
// late, or a part of them, over the next one. This looks at such a file for as long as they may
// come, and uploads it again if that happens; unless the content is somebody else's. It follows the
// file through renames, as those writes do, and keeps neither the node nor the drive alive.
class InplaceWatch final : private IAsyncObj {
 public:
  static void Start(std::weak_ptr<File> node, std::string path, platform::TimePoint until);

 private:
  using Version = std::pair<long long, std::string>;  // Its size and time.

  InplaceWatch(std::weak_ptr<File> node, std::string path, platform::TimePoint until)
      : node_(std::move(node)), path_(std::move(path)), until_(until) {}

  void ScheduleNextLook();
  void Process(void* context) override;
  void Canceled(void* context) override;
  // Why the watch is over; null while it goes on.
  const char* Look(File& node);
  // Ours when an earlier upload has written into it, or may have.
  Whose FindWriter(File& node, IProtocol_V2& protocol, const _FS_FILE_V2& found) const;
  void End(const char* why);

  const std::weak_ptr<File> node_;
  const std::string path_;  // At the start, for the log.
  const platform::TimePoint until_;
  Version last_seen_;
};
