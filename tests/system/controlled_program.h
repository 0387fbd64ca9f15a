#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "common/control/client_session.h"
#include "common/json_of.h"

namespace test {

// A program with a control server, run with "-d", and a client that keeps all its events. Any
// thread may send requests and await events.
class ControlledProgram {
 public:
  pid_t pid() const { return pid_; }
  // Sends the signal and returns when the program has ended; its children are left to themselves.
  void Stop(int signal);
  void Start();

  // The whole reply; empty when there is none.
  std::string Send(const std::string& text);
  // The reply's "data".
  JsonObject Request(const JsonObject& request);

  // The first event that no earlier call has taken and that has all members of `pattern`, at any
  // depth, with their values. Null when none comes.
  JsonObject AwaitEvent(const JsonObject& pattern);
  // The same for the "data" of an "fs_event"; returns that.
  JsonObject AwaitFsEvent(const JsonObject& data);
  // All so far that match, taken or not.
  std::vector<JsonObject> Events(const JsonObject& pattern = JsonOf({}));

 protected:
  // It writes its port into the user's file `ini_name`, and answers SIGTERM with `exit_status`.
  ControlledProgram(std::string program, const char* ini_name, int exit_status);
  ~ControlledProgram() = default;

 private:
  struct Event {
    JsonObject message;
    bool taken = false;
  };

  const std::string program_;
  const char* const ini_name_;
  const int exit_status_;
  pid_t pid_ = 0;
  std::mutex mutex_;
  std::condition_variable event_arrived_;
  std::vector<Event> events_;
  std::unique_ptr<CZClientSession> client_;
};

}  // namespace test
