// The way to the system's tools. No shell stands between: each argument arrives as it is.
#pragma once

#include <string>
#include <vector>

namespace uninstall {

using Command = std::vector<std::string>;  // The program, then its arguments.

struct Outcome {
  bool ok() const { return error.empty(); }

  std::string output;  // The standard output, also after a failure.
  std::string error;   // The exit status, the signal, or why it did not start.
};

// A tool runs to its end, and reads this process's standard input: sudo asks for the password.
class runner {
 public:
  virtual ~runner() = default;

  // The tool's standard error is passed through; RunQuiet discards it.
  virtual Outcome Run(const Command& command) = 0;
  virtual Outcome RunQuiet(const Command& command) = 0;
};

// Runs the programs as they are named. For a process with one thread.
class execRunner final : public runner {
 public:
  Outcome Run(const Command& command) override;
  Outcome RunQuiet(const Command& command) override;
};

inline Command Joined(Command first, const Command& rest) {
  first.insert(first.end(), rest.begin(), rest.end());
  return first;
}
inline Command AsRoot(const Command& command) { return Joined({"sudo"}, command); }

// A regular expression that matches this text and no other.
std::string Literal(const std::string& text);
// One that matches the command lines which begin with this program.
inline std::string ProcessPattern(const std::string& path) { return "^" + Literal(path) + "( |$)"; }

}  // namespace uninstall
