#pragma once

#include <map>
#include <set>
#include <string>

#include "connectors/tests/fake/push_server.h"
#include "connectors/tests/fake/service.h"

namespace test {

// The file-lock service for one team drive: its REST side and its push server. The token of the
// user "bob" is "token-of-bob". Use it as fake::Running<LockServer>.
class LockServer : public fake::Service {
 public:
  static constexpr int kDriveId = 77;
  enum Refusal { kAlreadyLocked = 10002, kNotLocked = 10004, kLockedByOtherUser = 10005 };

  LockServer();

  static std::string TokenOf(const std::string& user) { return "token-of-" + user; }
  static std::string ChannelOf(const std::string& user);
  // The lines of ts3svc.ini that lead here.
  std::string Settings() const;

  // As from another machine. kUnannounced: while nobody listens.
  enum class News { kAnnounced, kUnannounced };
  void Lock(const std::string& path, const std::string& user, const std::string& device,
            News news = News::kAnnounced);
  void Unlock(const std::string& path, News news = News::kAnnounced);

  std::set<std::string> LockedPaths();
  fake::PushServer& push() { return push_; }

 private:
  struct Holder {
    std::string user, device, item_id;
  };

  fake::Response Handle(const fake::Request& request);
  int Change(const std::string& user, const fake::Value& request);
  fake::Value List(const std::string& user) const;
  void Announce(const char* op, const std::string& path, const Holder& holder,
                const fake::Value& client_data = {});

  std::map<std::string, Holder> locks_;  // Under the tree's lock.
  fake::PushServer push_;
};

}  // namespace test
