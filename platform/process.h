// This process and others.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

std::string ExecutablePath();

// The file of the shared library, or else the program, that this code is linked into.
std::string ModulePath();

// The name of the program that a process or thread runs; the number when nothing else is known.
std::string ProcessName(pid_t pid);

// The command that started it, which tells more where one program serves many. Cut to 15
// characters.
std::string CommandName(pid_t pid);

// The process that the thread belongs to; 0 when it has ended or can't be seen.
pid_t ProcessOfThread(pid_t thread);

// Tells one process from another that is given its number later. Empty when there is none.
std::string ProcessStart(pid_t pid);

// False for one that has ended, also while nobody has collected it.
bool IsProcessRunning(pid_t pid);

// Whether the process that started this one has ended.
bool ParentIsGone();

// For a process whose many threads take turns at transfers: makes them share their freed memory.
// Call it before the first thread starts.
void KeepHeapCompact();

// What is caught of a program's output.
enum class Streams { kOutputAndError, kOutputOnly };

// Starts a program (searched in PATH unless it has a "/") with default signal handling and no
// descriptors but the standard ones; `output`, when given, takes the place of its `streams`.
// The caller collects it with waitpid. -1 with errno set when it could not be started.
pid_t Spawn(const std::string& program, const std::vector<std::string>& args, int output = -1,
            Streams streams = Streams::kOutputAndError);

struct ToolResult {
  int status = -1;  // The exit status; 128 + the signal that ended it; -1 when it did not start.
  bool timed_out = false;
  std::string output;
};

inline constexpr std::chrono::milliseconds kNoToolTimeout = std::chrono::years(100);

// Runs a program to its end, or kills it after `timeout`. Does not wait for what it left running.
ToolResult RunTool(const std::string& program, const std::vector<std::string>& args,
                   std::chrono::milliseconds timeout,
                   const std::function<void(std::string_view)>& on_output = {},
                   Streams streams = Streams::kOutputAndError);

}  // namespace platform
