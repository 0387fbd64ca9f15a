// What another user of the machine can do to a socket in /tmp.
#pragma once

#include <string>

#include "tests/support/support.h"

namespace test {

inline constexpr char kAsStranger[] = "setpriv --reuid=65534 --regid=65534 --clear-groups ";

// Opens the socket's file to all first, as a loose umask would. `bytes` is a Python expression.
// Gives what comes back until the connection is closed.
inline std::string sendAsStranger(const std::string& path, const std::string& bytes) {
  const auto result =
      Shell("chmod 666 " + path + "; " + kAsStranger + "/usr/bin/python3 - <<'END'\n" +
            "import socket\ns = socket.socket(socket.AF_UNIX)\n" + "s.connect('" + path +
            "')\ntry:\n  s.sendall(" + bytes +
            ")\n  print(s.recv(999).decode('latin1'), end='')\n" + "except OSError: pass\nEND");
  return result.status == 0 ? result.output : "failed: " + result.output;
}

// Listens there for a minute, or until the sandbox ends.
inline bool listenAsStranger(const std::string& path) {
  return Shell(std::string(kAsStranger) + "/usr/bin/python3 - <<'END'\n" +
               "import os, socket, time\nos.umask(0)\ns = socket.socket(socket.AF_UNIX)\n" +
               "s.bind('" + path + "')\ns.listen()\nif os.fork() == 0: time.sleep(60)\nEND")
             .status == 0;
}

}  // namespace test
