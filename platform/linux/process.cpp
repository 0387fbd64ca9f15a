#include "platform/process.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <malloc.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <fstream>
#include <sstream>

#include "platform/unique_fd.h"

namespace platform {
namespace {

// `Spawn` names its process here: that may have ended before the program is loaded.
constexpr char kParentVariable[] = "TESSARA_PARENT=";

pid_t FirstParent() {
  const char* const named =
      getenv(std::string(kParentVariable, sizeof kParentVariable - 2).c_str());
  return named ? atoi(named) : getppid();
}

// An orphan is adopted by the nearest subreaper, which need not be process 1.
const pid_t g_first_parent = FirstParent();

std::string ReadProgramLink(const std::string& link) {
  char target[PATH_MAX];
  const ssize_t length = readlink(link.c_str(), target, sizeof target);
  std::string_view path(target, std::max<ssize_t>(length, 0));
  constexpr std::string_view kReplaced = " (deleted)";  // After an update or a rebuild.
  if (path.ends_with(kReplaced)) path.remove_suffix(kReplaced.size());
  return std::string(path);
}

// Hands on what the pipe holds now. False at its end.
bool Drain(int pipe, const std::function<void(std::string_view)>& take) {
  char buffer[65536];  // All that a pipe can hold.
  const ssize_t count = read(pipe, buffer, sizeof buffer);
  if (count > 0) take({buffer, static_cast<size_t>(count)});
  return count != 0;
}

// The fields after the process's name, which may hold anything. The state comes first.
std::istringstream ReadStatus(pid_t pid) {
  std::string status;
  std::getline(std::ifstream("/proc/" + std::to_string(pid) + "/stat"), status, '\0');
  const size_t name_end = status.rfind(") ");
  return std::istringstream(name_end == std::string::npos ? "" : status.substr(name_end + 2));
}

}  // namespace

std::string ExecutablePath() { return ReadProgramLink("/proc/self/exe"); }

std::string ModulePath() {
  Dl_info symbol;
  link_map* module = nullptr;
  char path[PATH_MAX];
  if (dladdr1(&g_first_parent, &symbol, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP) &&
      *module->l_name && realpath(module->l_name, path)) {
    return path;
  }
  return ExecutablePath();
}

std::string ProcessName(pid_t pid) {
  std::string name = ReadProgramLink("/proc/" + std::to_string(pid) + "/exe");
  if (!name.empty()) return name.substr(name.rfind('/') + 1);
  name = CommandName(pid);
  return name.empty() ? std::to_string(pid) : name;
}

std::string CommandName(pid_t pid) {
  std::string name;
  getline(std::ifstream("/proc/" + std::to_string(pid) + "/comm"), name);
  return name;
}

pid_t ProcessOfThread(pid_t thread) {
  constexpr std::string_view kLine = "Tgid:";
  std::ifstream status("/proc/" + std::to_string(thread) + "/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with(kLine)) return atoi(&line[kLine.size()]);
  }
  return 0;
}

std::string ProcessStart(pid_t pid) {
  constexpr int kPlace = 20;  // Among the fields.
  std::istringstream fields = ReadStatus(pid);
  std::string field;
  for (int i = 0; i < kPlace; ++i) fields >> field;
  return fields ? field : "";
}

// The C library would keep eight heaps for each processor, each as large as it has ever been.
void KeepHeapCompact() {
  constexpr int kHeaps = 4;
  mallopt(M_ARENA_MAX, kHeaps);  // A refusal costs only memory.
}

bool IsProcessRunning(pid_t pid) {
  char state = 'Z';
  ReadStatus(pid) >> state;
  return state != 'Z';
}

bool ParentIsGone() { return getppid() != g_first_parent; }

pid_t Spawn(const std::string& program, const std::vector<std::string>& args, int output,
            Streams streams) {
  std::vector<char*> argv{const_cast<char*>(program.c_str())};
  for (const std::string& arg : args) argv.push_back(const_cast<char*>(arg.c_str()));
  argv.push_back(nullptr);

  std::string parent = kParentVariable + std::to_string(getpid());
  std::vector<char*> environment{parent.data()};
  for (char** variable = environ; *variable; ++variable) {
    if (!std::string_view(*variable).starts_with(kParentVariable)) environment.push_back(*variable);
  }
  environment.push_back(nullptr);

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  if (output >= 0) {
    posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    if (streams == Streams::kOutputAndError) {
      posix_spawn_file_actions_adddup2(&actions, output, STDERR_FILENO);
    }
  }
  posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);

  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t none, all;
  sigemptyset(&none);
  sigfillset(&all);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  pid_t pid;
  const int error =
      posix_spawnp(&pid, argv[0], &actions, &attributes, argv.data(), environment.data());
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&actions);
  errno = error;
  return error ? -1 : pid;
}

ToolResult RunTool(const std::string& program, const std::vector<std::string>& args,
                   std::chrono::milliseconds timeout,
                   const std::function<void(std::string_view)>& on_output, Streams streams) {
  using Clock = std::chrono::steady_clock;
  const auto deadline = Clock::now() + timeout;
  ToolResult result;
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return result;
  UniqueFd output(ends[0]);
  const pid_t pid = Spawn(program, args, UniqueFd(ends[1]).get(), streams);
  if (pid < 0) return result;
  fcntl(output.get(), F_SETFL, O_NONBLOCK);
  const auto take = [&](std::string_view text) {
    result.output += text;
    if (on_output) on_output(text);
  };

  // The end of the output says nothing: a daemon that the tool started may keep the pipe open.
  // Where the process can't be watched through a descriptor, look at it now and then.
  const UniqueFd process(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
  const long longest_wait_ms = process ? INT_MAX : 10;
  int status = 0;
  pid_t ended;
  while ((ended = waitpid(pid, &status, result.timed_out ? 0 : WNOHANG)) != pid) {
    if (ended < 0 && errno != EINTR) return result;
    const long left = ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
    if (left <= 0) {
      kill(pid, SIGKILL);
      result.timed_out = true;
      continue;
    }
    pollfd events[] = {{output.get(), POLLIN, 0}, {process.get(), POLLIN, 0}};
    poll(events, 2, static_cast<int>(std::min(left, longest_wait_ms)));
    if (events[0].revents && !Drain(output.get(), take)) output.reset();
  }
  if (output) Drain(output.get(), take);
  result.status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return result;
}

}  // namespace platform
