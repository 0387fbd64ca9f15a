// The handlers of the agent's commands. Each gives the reply's "data", or throws a Refusal.
#pragma once

#include <optional>
#include <string>

#include "agent/agent.h"
#include "common/json_of.h"

namespace agent {

struct Refusal {
  int code;
};

// A request, and the ways to read its members. Paths are those of JsonObject. A member that is
// required and missing, or of the wrong kind, throws the command's refusal for that.
class Request {
 public:
  Request(Agent& agent, const JsonObject& json, int malformed_code)
      : agent(agent), json_(json), malformed_code_(malformed_code) {}

  std::string Text(const char* path) const;  // Required, and not empty.
  std::string Id(const char* path) const;    // The same, or a whole number.
  JsonObject Object(const char* path) const;
  std::optional<std::string> OptionalText(const char* path) const;
  std::optional<JsonObject> OptionalObject(const char* path) const;
  std::optional<bool> Flag(const char* path) const;
  long long Number(const char* path) const;  // 0 when it is missing.
  const JsonObject& json() const { return json_; }

  // The account whose token is "owner"; refuses with `code` when there is none.
  AccountPtr Owner(int code = agent_code::kNotSignedIn) const;
  // Refuses with kFailed when the account has no such drive.
  Drive DriveOf(const Account& account, const std::string& id) const;

  Agent& agent;

 private:
  std::optional<JsonObject> Member(const char* path, bool (JsonObject::*is_of_kind)() const) const;

  const JsonObject& json_;
  const int malformed_code_;
};

inline JsonObject Result(int code) { return JsonOf({{"code", code}}); }
inline JsonObject Success(const char* name, const JsonObject& value) {
  return JsonOf({{"code", agent_code::kSuccess}, {name, value}});
}

// At most `bytes` of it. An interface sends a command again when the reply is too long for it.
std::string Shortened(const std::string& message, size_t bytes = 500);

// account_commands.cpp
JsonObject QueryTSCore(const Request& request);
JsonObject SetTSCore(const Request& request);
JsonObject LogoutTSCore(const Request& request);
JsonObject QuitUI(const Request& request);

// drive_commands.cpp
JsonObject GetDrivesList(const Request& request);
JsonObject GetDriveInfo(const Request& request);
JsonObject AddDrive(const Request& request);
JsonObject EditDrive(const Request& request);
JsonObject DeleteDrive(const Request& request);
JsonObject Publish(const Request& request);
JsonObject Unpublish(const Request& request);

// mount_commands.cpp
JsonObject Connect(const Request& request);
JsonObject Disconnect(const Request& request);
JsonObject MountAtStart(const Request& request);
JsonObject UploadAPICommand(const Request& request);

}  // namespace agent
