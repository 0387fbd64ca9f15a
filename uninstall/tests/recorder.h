#pragma once

#include <functional>
#include <string>

#include "uninstall/runner.h"

namespace uninstall {

// Runs nothing, and notes each command as a line; a quiet one begins with "quiet".
struct Recorder final : runner {
  Outcome Run(const Command& command) override { return Note("", command); }
  Outcome RunQuiet(const Command& command) override { return Note("quiet ", command); }

  Outcome Note(const char* mark, const Command& command) {
    std::string line;
    for (const std::string& word : command) {
      const bool is_script = word.find("install.log\"") != word.npos;
      line += (line.empty() ? "" : " ") + (is_script ? "SCRIPT" : word);
    }
    calls += mark + line + "\n";
    return answer ? answer(line) : Outcome();
  }

  std::function<Outcome(const std::string& line)> answer;
  std::string calls;
};

}  // namespace uninstall
