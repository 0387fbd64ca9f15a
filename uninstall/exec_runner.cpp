#include <fcntl.h>
#include <sys/wait.h>

#include <cstring>

#include "common/scope_exit.h"
#include "common/text.h"
#include "platform/process.h"
#include "platform/standard_streams.h"
#include "platform/system.h"
#include "platform/unique_fd.h"
#include "uninstall/runner.h"

namespace uninstall {
namespace {

using platform::UniqueFd;

std::string ErrorOf(int status) {
  if (WIFSIGNALED(status)) return "signal: " + AsciiLower(strsignal(WTERMSIG(status)));
  return WEXITSTATUS(status) == 0 ? "" : "exit status " + std::to_string(WEXITSTATUS(status));
}

}  // namespace

Outcome execRunner::Run(const Command& command) {
  const auto failure = [&] { return command.front() + ": " + platform::ErrorText(errno); };
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return {.error = failure()};
  UniqueFd reader(ends[0]), writer(ends[1]);
  const pid_t pid = platform::Spawn(command.front(), {command.begin() + 1, command.end()},
                                    writer.get(), platform::Streams::kOutputOnly);
  if (pid < 0) return {.error = failure()};
  writer.reset();

  Outcome outcome;
  char bytes[4096];
  for (ssize_t count; (count = TEMP_FAILURE_RETRY(read(reader.get(), bytes, sizeof bytes))) > 0;) {
    outcome.output.append(bytes, count);
  }
  int status = 0;
  outcome.error = TEMP_FAILURE_RETRY(waitpid(pid, &status, 0)) < 0 ? failure() : ErrorOf(status);
  return outcome;
}

// The tool inherits the standard error, so that leads nowhere for the time.
Outcome execRunner::RunQuiet(const Command& command) {
  const UniqueFd usual(fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  const bool silenced = usual && platform::SilenceStreams({STDERR_FILENO});
  const ScopeExit restore([&] {
    if (silenced) dup2(usual.get(), STDERR_FILENO);
  });
  return Run(command);
}

std::string Literal(const std::string& text) {
  constexpr std::string_view kSpecial = R"(][\.*^$(){}+?|)";
  std::string pattern;
  for (const char c : text) {
    if (kSpecial.find(c) != kSpecial.npos) pattern += '\\';
    pattern += c;
  }
  return pattern;
}

}  // namespace uninstall
