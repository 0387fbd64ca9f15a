// What the two programs with a control server, the mount service and the agent, do alike.
#pragma once

#include <functional>
#include <string>

#include "common/control/server_session.h"
#include "common/json_object.h"

struct ServerSetup {
  int first_port;
  std::string ini_path;  // Its [NET] PORT tells the clients where the server listens.
  const char* log_tag;
  CZServerSession::ParseFunction parse;
  std::function<void()> on_failure;  // After each search that found no port. May be empty.
};

// A user has one of each program. Whether another process runs that has called this with the same
// name, of a file in the settings folder; if not, this one counts as running until it ends.
bool IsRunningAlready(const char* lock_file);

// Starts the process's server, and tries again every 3 s while there is no port. False when the
// process was told to end (ProcessWaiter) before that.
bool StartControlServer(const ServerSetup& setup);

// Reports to the system log under that name from now on, and lets go of the standard streams. It
// does not fork: the launcher watches the process that it has started.
void EnterDaemon(const char* name);

// The reply to a request that can't be read.
inline constexpr char kUnusableRequest[] = "{}";
// The reply to the command `word`.
std::string MakeReturnString(const std::string& word, const JsonObject& data);

// How the service's list of mounts names an account without showing its token. Empty for none.
std::string OwnerTag(const std::string& user_token);
