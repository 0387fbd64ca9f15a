// A device's wish to hear of changes on a drive: the storage service calls the hook, and the device
// listens on the channel. It ends with the drive, and when the device signs out.
#pragma once

#include <optional>
#include <string>

#include "standins/server/data/accounts.h"

namespace server {

struct Subscription {
  std::string hook;
  std::string channel;
  long long drive = 0;
  std::string token;  // The device's.
};

class Subscriptions {
 public:
  explicit Subscriptions(KeyedDatabase& database) : database_(database) {}

  // The same one again for the same device and drive.
  Subscription Subscribe(const Device& device, long long drive);
  std::optional<Subscription> OfHook(const std::string& hook) const;
  std::optional<Subscription> OfChannel(const std::string& channel) const;

 private:
  std::optional<Subscription> Select(const std::string& condition,
                                     KeyedDatabase::Values values) const;

  KeyedDatabase& database_;
};

}  // namespace server
