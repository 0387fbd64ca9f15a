// The quick way to the running instance: one line, no reply, and nothing of the interface started.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "ui/instance/instance_op.h"

namespace apphost {

struct InstanceSocket {
  struct SendResult {
    enum { lineSent, noListener, sendFailed } outcome;
    int error = 0;  // The errno of `sendFailed`.
  };

  // Blocks for at most two seconds.
  static SendResult send(const ui::InstanceOp& op, const std::string& path);
};

// Each takes the whole command line, and gives the exit code when the process has done its work.

struct QuickQuit {
  static std::optional<int> runIfRequested(const std::vector<std::string>& arguments);
};

struct FileLockListForward {
  // Without a running instance, the start goes on and becomes that instance.
  static std::optional<int> runIfRequested(const std::vector<std::string>& arguments);
};

}  // namespace apphost
