#include "connectors/common/background_listing.h"

#include <system_error>
#include <utility>

#include "common/log.h"
#include "common/text.h"

namespace {

class Additions final : public IFileList {
 public:
  Additions(IFileChanges& sink, std::string folder) : sink_(sink), folder_(std::move(folder)) {}

  AERROR AddFile(const _FS_FILE_V2* record) override {
    return record ? sink_.Added(folder_.c_str(), record) : AERROR::SUCCESS;
  }

 private:
  IFileChanges& sink_;
  const std::string folder_;
};

}  // namespace

void BackgroundListing::OnOption(const std::string& key, const std::string& value) {
  const bool on = EqualsIgnoreCase(value, "on");
  if (key == "async_filelist") Enable(on);
  if (key == "disable_async_filelist") {
    forbidden_ = on;
    Enable(enabled_);
  }
}

AERROR BackgroundListing::Run(const std::string& folder, IFileList* records, List list) {
  if (!enabled_ || !sink_.IsSet()) return records ? list(*records) : AERROR::INVALID_PARAMETER;
  const auto work = [this, folder, list = std::move(list)] {
    Additions additions(sink_, folder);
    if (const AERROR result = list(additions); result != AERROR::SUCCESS) {
      TS_LOG(ERROR, kLogProtocol, "Listing [%s] failed: %s", folder.c_str(), GetAERRORA(result));
    }
  };
  const std::lock_guard lock(mutex_);
  running_.remove_if([](const std::future<void>& listing) {
    return listing.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  });
  try {
    running_.push_back(std::async(std::launch::async, work));
  } catch (const std::system_error&) {
    return AERROR::FAILED;  // no thread to be had
  }
  return AERROR::SUCCESS;
}

void BackgroundListing::Join() {
  std::unique_lock lock(mutex_);
  const std::list<std::future<void>> running = std::exchange(running_, {});
  lock.unlock();
  for (const std::future<void>& listing : running) listing.wait();
}
