#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "common/async_obj.h"
#include "filesystem/uploads/sent_content.h"
#include "platform/clock.h"

class File;

// A server that writes uploads into the file itself may apply the buffered writes of a failed one
// late, or a part of them, over the next one. This watches such a file for five minutes in the
// folder's listing, and uploads it again if that happens; unless the content is somebody else's. It
// keeps neither the node nor the drive alive.
class InplaceWatch final : private IAsyncObj {
 public:
  struct Subject {
    std::weak_ptr<File> node;
    std::string parent_id;
    std::string name;
    std::string path;
    long long failed_size = 0;
    std::vector<SentContent> sent;  // By the upload that has gone well, and before it.
  };

  static void Start(Subject subject);
  explicit InplaceWatch(Subject subject) : subject_(std::move(subject)) {}

 private:
  using Version = std::pair<long long, std::string>;  // Its size and time.

  void ScheduleNextLook();
  void Process(void* context) override;
  void Canceled(void* context) override;
  // Why the watch is over; null while it goes on.
  const char* Look(File& node);
  // As ServerCopy::CheckContent.
  AERROR CheckContent(File& node, IProtocol_V2& protocol, const _FS_FILE_V2& listed,
                      bool* is_whole) const;
  void End(const char* why);

  const Subject subject_;
  const platform::TimePoint started_ = platform::Now();
  Version last_seen_;
};
