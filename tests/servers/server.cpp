#include "tests/servers/server.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "platform/system.h"
#include "tests/support/ports.h"

namespace test {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr int kPortsPerServer = 5;
constexpr int kPortBlocks = (kLastProgramPort + 1 - kFirstProgramPort) / kPortsPerServer;
// Only ends the wait for one that hangs: on a busy machine Swift needs a minute to start.
constexpr auto kStartLimit = 180s;

const char* ScriptName(ServerKind kind) {
  switch (kind) {
    case ServerKind::kApache:
      return "apache";
    case ServerKind::kNginx:
      return "nginx";
    case ServerKind::kSabreDav:
      return "sabredav";
    case ServerKind::kPureFtpd:
      return "pure_ftpd";
    case ServerKind::kHttpProxy:
      return "http_proxy";
    case ServerKind::kSocksProxy:
      return "socks_proxy";
    case ServerKind::kOpenSsh:
      return "openssh";
    case ServerKind::kParamiko:
      return "paramiko";
    case ServerKind::kProFtpd:
      return "proftpd";
    case ServerKind::kVsftpd:
      return "vsftpd";
    case ServerKind::kSwift:
      return "swift";
    case ServerKind::kAzurite:
      return "azurite";
    case ServerKind::kB2:
      return "b2";
    case ServerKind::kFaultProxy:
      return "fault_proxy";
  }
  throw std::logic_error("unknown kind of server");
}

// How many of the `count` ports from `first` on accept a connection.
int CountListening(int first, int count) {
  int listening = 0;
  for (int port = first; port < first + count; ++port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(probe, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) ++listening;
    close(probe);
  }
  return listening;
}

// Walks on through the range, so that the port of a stopped server is not given away.
int TakeFreePorts() {
  static std::atomic<int> next_block{getpid()};
  for (int tries = 0; tries < kPortBlocks; ++tries) {
    const int port = kFirstProgramPort + next_block++ % kPortBlocks * kPortsPerServer;
    if (CountListening(port, kPortsPerServer) == 0) return port;
  }
  throw std::runtime_error("no free port for a test server");
}

fs::path MakeHome(ServerKind kind) {
  std::string home = fs::temp_directory_path() / (std::string(ScriptName(kind)) + "-XXXXXX");
  if (!mkdtemp(home.data())) throw std::runtime_error("cannot create " + home);
  // Servers drop their rights, and sshd refuses a folder that others may write to.
  constexpr auto kReadable = fs::perms::owner_all | fs::perms::group_read | fs::perms::group_exec |
                             fs::perms::others_read | fs::perms::others_exec;
  for (const fs::path folder : {home, home + "/served", home + "/state"}) {
    fs::create_directory(folder);
    fs::permissions(folder, kReadable);
  }
  return home;
}

std::vector<char*> AsArgumentList(std::vector<std::string>& texts) {
  std::vector<char*> list;
  for (std::string& text : texts) list.push_back(text.data());
  list.push_back(nullptr);
  return list;
}

pid_t Spawn(std::vector<std::string> command, const ServerOptions& options, const fs::path& log) {
  std::vector<std::string> environment = {"PATH=/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin"};
  for (const auto& [name, value] : options) {
    if (!value.empty()) environment.push_back(name + "=" + value);
  }
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, log.c_str(),
                                   O_WRONLY | O_CREAT | O_APPEND, 0666);
  posix_spawn_file_actions_adddup2(&files, STDOUT_FILENO, STDERR_FILENO);
  // A server that inherited the test's sockets or open files would keep them open.
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  pid_t pid = 0;
  const int error = posix_spawn(&pid, command[0].c_str(), &files, nullptr,
                                AsArgumentList(command).data(), AsArgumentList(environment).data());
  posix_spawn_file_actions_destroy(&files);
  if (error != 0) throw std::runtime_error("cannot run " + command[0]);
  return pid;
}

struct ProcessStatus {
  char state = 'X';  // as in ps; X is gone
  pid_t parent = 0;
};

ProcessStatus ReadStatus(pid_t pid) {
  std::string line;
  std::getline(std::ifstream("/proc/" + std::to_string(pid) + "/stat"), line);
  ProcessStatus status;
  // The program's name comes first, in brackets, and may hold blanks.
  std::istringstream(line.substr(line.rfind(')') + 1)) >> status.state >> status.parent;
  return status;
}

}  // namespace

Server::Server(ServerKind kind, ServerOptions options)
    : kind_(kind),
      options_(std::move(options)),
      port_(options_.contains("PORT") ? std::stoi(options_["PORT"]) : TakeFreePorts()),
      home_(MakeHome(kind)) {
  Start();
}

Server::~Server() {
  Stop();
  if (trusted_) umount2(platform::CertificateFile(), MNT_DETACH);
  std::error_code ignored;
  fs::remove_all(home_, ignored);
}

std::string Server::Url(const std::string& scheme) const {
  return scheme + "://127.0.0.1:" + std::to_string(port_);
}

void Server::TrustCertificate() {
  if (mount(certificate().c_str(), platform::CertificateFile(), nullptr, MS_BIND, nullptr) != 0) {
    throw std::runtime_error("the certificate can't be trusted: " + platform::ErrorText(errno));
  }
  trusted_ = true;
}

std::string Server::Log() const {
  std::ostringstream text;
  text << std::ifstream(state() / "log").rdbuf();
  return text.str();
}

void Server::Start() {
  if (launcher_ != 0) return;
  const fs::path script = fs::path(TESSARA_SERVER_SCRIPTS) / ScriptName(kind_);
  launcher_ = Spawn({script, std::to_string(port_), folder(), state()}, options_, state() / "log");
  AwaitListening();
}

void Server::AwaitListening() {
  const int ports = kind_ == ServerKind::kSwift ? kPortsPerServer : 1;
  const auto deadline = std::chrono::steady_clock::now() + kStartLimit;
  while (CountListening(port_, ports) < ports) {
    if (ReadStatus(launcher_).state == 'Z' || std::chrono::steady_clock::now() > deadline) {
      Stop();
      throw std::runtime_error(std::string(ScriptName(kind_)) + " did not start:\n" + Log());
    }
    std::this_thread::sleep_for(10ms);
  }
}

void Server::Stop() {
  if (launcher_ == 0) return;
  // The first process takes its whole namespace with it, and the launcher ends only after that.
  const std::vector<pid_t> processes = Processes();
  kill(processes.empty() ? launcher_ : processes.front(), SIGKILL);
  while (waitpid(launcher_, nullptr, 0) < 0 && errno == EINTR) {
  }
  launcher_ = 0;
}

void Server::Restart(const ServerOptions& changed) {
  Stop();
  for (const auto& [name, value] : changed) options_[name] = value;
  Start();
}

void Server::Freeze() {
  // A signal takes a moment, in which the process may still answer or fork.
  for (bool running = true; running; std::this_thread::sleep_for(1ms)) {
    running = false;
    for (const pid_t pid : Processes()) {
      const char state = ReadStatus(pid).state;
      if (state == 'T' || state == 'Z' || state == 'X') continue;
      kill(pid, SIGSTOP);
      running = true;
    }
  }
}

void Server::Thaw() {
  for (const pid_t pid : Processes()) kill(pid, SIGCONT);
}

std::vector<pid_t> Server::Processes() const {
  if (launcher_ == 0) return {};
  std::multimap<pid_t, pid_t> children;
  for (const fs::directory_entry& entry : fs::directory_iterator("/proc")) {
    const pid_t pid = std::atoi(entry.path().filename().c_str());
    if (pid > 0) children.emplace(ReadStatus(pid).parent, pid);
  }
  std::vector<pid_t> found = {launcher_};
  for (size_t i = 0; i < found.size(); ++i) {
    for (auto [child, end] = children.equal_range(found[i]); child != end; ++child) {
      found.push_back(child->second);
    }
  }
  return {found.begin() + 1, found.end()};
}

}  // namespace test
