#include "tests/system/lock_server.h"

namespace test {
namespace {

using fake::Object;
using fake::Value;

constexpr const char* kTeam[] = {"alice", "bob", "root"};

}  // namespace

LockServer::LockServer() { OpenRoute("", "/api/v1/filelock/", this, &LockServer::Handle); }

std::string LockServer::ChannelOf(const std::string& user) {
  return TokenOf(user) + "/filelock/team/" + std::to_string(kDriveId);
}

std::string LockServer::Settings() const {
  return "[API]\nURL=" + url() + "\n[PUSH]\nURL=" + push_.url() + "\n";
}

void LockServer::Lock(const std::string& path, const std::string& user, const std::string& device,
                      News news) {
  const auto lock = tree().Lock();
  locks_[path] = {user, device};
  if (news == News::kAnnounced) Announce("file_locked", path, locks_[path]);
}

void LockServer::Unlock(const std::string& path, News news) {
  const auto lock = tree().Lock();
  if (news == News::kAnnounced) Announce("file_unlocked", path, locks_.at(path));
  locks_.erase(path);
}

std::set<std::string> LockServer::LockedPaths() {
  const auto lock = tree().Lock();
  std::set<std::string> paths;
  for (const auto& [path, holder] : locks_) paths.insert(path);
  return paths;
}

fake::Response LockServer::Handle(const fake::Request& request) {
  const auto user = std::ranges::find(kTeam, request.Header("Authorization"),
                                      [](const char* name) { return "token " + TokenOf(name); });
  if (user == std::end(kTeam)) return {401};
  const Value body = request.BodyJson();
  const bool is_list = body["op"] == "file_lock_list";
  if (request.Header("Content-Type") != "application/json" || body["drive_id"] != kDriveId ||
      request.method != (is_list ? "GET" : "POST")) {
    return {400};
  }
  return fake::Response::Json(is_list ? List(*user) : Object({{"AERROR", Change(*user, body)}}));
}

int LockServer::Change(const std::string& user, const Value& request) {
  const Holder asker{user, request["device_guid"].asString(), request["file_path"].asString()};
  if (request["op"] == "drive_unlock") {
    std::erase_if(locks_, [&](const auto& lock) {
      const bool is_own = lock.second.user == user && lock.second.device == asker.device;
      if (is_own) Announce("file_unlocked", lock.first, asker, request["client_data"]);
      return is_own;
    });
    return 0;
  }
  const std::string path = request["file_id"].asString();
  if (request["op"] == "file_lock") {
    if (!locks_.emplace(path, asker).second) return kAlreadyLocked;
    Announce("file_locked", path, asker, request["client_data"]);
    return 0;
  }
  if (!locks_.contains(path)) return kNotLocked;
  if (locks_[path].user != user && request["force"] != true) return kLockedByOtherUser;
  locks_.erase(path);
  Announce("file_unlocked", path, asker, request["client_data"]);
  return 0;
}

Value LockServer::List(const std::string& user) const {
  Value files = fake::Array();
  for (const auto& [path, holder] : locks_) {
    files.append(Object({{"file_id", path},
                         {"file_path", holder.item_id},
                         {"operated_by", holder.user},
                         {"device_guid", holder.device},
                         {"lock_owner", holder.user == user}}));
  }
  return Object({{"AERROR", 0}, {"number_of_files", files.size()}, {"files", files}});
}

void LockServer::Announce(const char* op, const std::string& path, const Holder& holder,
                          const Value& client_data) {
  const Value file =
      Object({{"file_id", path}, {"operated_by", holder.user}, {"device_guid", holder.device}});
  Value notice = Object({{"op", op},
                         {"drive_id", kDriveId},
                         {"operated_by", holder.user},
                         {"number_of_files", 1},
                         {"files", fake::Array({file})}});
  if (!client_data.isNull()) notice["client_data"] = client_data;
  for (const char* member : kTeam) push_.Send(ChannelOf(member), fake::ToText(notice));
}

}  // namespace test
