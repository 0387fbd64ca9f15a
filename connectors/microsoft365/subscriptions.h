#pragma once

#include <chrono>
#include <ctime>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "connectors/microsoft365/drive_api.h"
#include "platform/clock.h"

namespace SHAREPOINT {

// Graph's promises to call our web hook when a library changes. Used by one thread at a time.
class Subscriptions {
 public:
  // `url` is Graph's collection of subscriptions.
  Subscriptions(microsoft365::DriveApi& api, std::string url) : api_(api), url_(std::move(url)) {}

  // Renews the subscriptions that are due, and starts one for each of `drives` that has none.
  // Answers when to call again, or nothing when a drive is left without one.
  std::optional<std::chrono::seconds> Keep(const std::vector<std::string>& drives,
                                           const std::string& webhook_url);

  // For a connector that is being released. Does not wait long: what is left lapses by itself.
  void CloseWatch();

 private:
  struct Subscription {
    std::string id;
    std::time_t expires = 0;
    platform::TimePoint renewed;  // or last refused a renewal
  };

  bool StartWatch(const std::string& drive, const std::string& webhook_url);
  bool StaysAlive(Subscription& subscription);
  static StatusHandlers Fills(Subscription& subscription);

  microsoft365::DriveApi& api_;
  const std::string url_;
  std::map<std::string, Subscription> by_drive_;
};

}  // namespace SHAREPOINT
