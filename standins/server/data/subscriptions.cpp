#include "standins/server/data/subscriptions.h"

#include "standins/server/data/secrets.h"

namespace server {

Subscription Subscriptions::Subscribe(const Device& device, long long drive) {
  database_.Run("INSERT OR IGNORE INTO subscriptions VALUES (?, ?, ?, ?)",
                {device.id, drive, NewSecret(), NewSecret()});
  return Select("WHERE device = ? AND drive = ?", {device.id, drive}).value();
}

std::optional<Subscription> Subscriptions::OfHook(const std::string& hook) const {
  return Select("WHERE hook = ?", {hook});
}

std::optional<Subscription> Subscriptions::OfChannel(const std::string& channel) const {
  return Select("WHERE channel = ?", {channel});
}

std::optional<Subscription> Subscriptions::Select(const std::string& condition,
                                                  KeyedDatabase::Values values) const {
  const std::string sql =
      "SELECT hook, channel, drive, token FROM subscriptions JOIN devices ON devices.id = device " +
      condition;
  const auto row = database_.QueryOne(sql.c_str(), values);
  if (!row) return std::nullopt;
  return Subscription{row->Text(0), row->Text(1), row->Number(2), row->Text(3)};
}

}  // namespace server
