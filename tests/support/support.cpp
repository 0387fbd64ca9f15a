#include "tests/support/support.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "common/files.h"
#include "common/path.h"
#include "platform/system.h"
#include "platform/unique_fd.h"
#include "tests/support/ports.h"

void result_codes::PrintTo(AERROR code, std::ostream* out) {
  *out << GetAERRORA(code) << " (" << static_cast<int>(code) << ")";
}

namespace test {

// Tests clean up after themselves with `rm -rf ~/.config` and the like. So whatever is linked with
// this file ends before its first line, unless the root of this machine is the sandbox's.
extern const bool g_in_sandbox;
const bool g_in_sandbox = [] {
  const passwd* const root = getpwuid(0);
  if (root == nullptr || std::string_view(root->pw_dir) != "/home/tessara-test") {
    std::fputs("start this program through tests/support/sandbox\n", stderr);
    std::_Exit(EXIT_FAILURE);
  }
  return true;
}();

TempDir::TempDir() : path_("/tmp/test.XXXXXX") {
  EXPECT_TRUE(mkdtemp(path_.data())) << platform::ErrorText(errno);
  chmod(path_.c_str(), 0755);  // Servers under test run as other users.
}

TempDir::~TempDir() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

// Test programs lie in <checkout>/<build folder>/tests. Asking at run time keeps the checkout's
// path out of the object files, which the compiler cache shares.
std::string BuildPath(std::string_view below_build_folder) {
  return JoinPath(ParentPath(ParentPath(platform::ExecutablePath())), below_build_folder);
}

std::string SourcePath(std::string_view below_checkout) {
  return std::filesystem::path(BuildPath(JoinPath("..", below_checkout))).lexically_normal();
}

std::string BundlePath(std::string_view below_contents) {
  return BuildPath(JoinPath("Tessara3.app/Contents", below_contents));
}

void WriteFile(const std::string& path, std::string_view content) {
  if (const std::string folder = ParentPath(path); !Exists(folder)) {
    EXPECT_TRUE(CreateDirectoryRecursively(folder)) << folder;
  }
  std::ofstream file(path, std::ios::binary);
  file.write(content.data(), content.size());
  file.close();
  EXPECT_TRUE(file.good()) << "writing " << path << ": " << platform::ErrorText(errno);
}

std::string ReadFile(const std::string& path) {
  auto content = ReadWholeFile(path);
  EXPECT_TRUE(content) << "reading " << path << ": " << platform::ErrorText(errno);
  return std::move(content).value_or("");
}

bool Exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

// Optimised unlike the other test code: tests ask for hundreds of megabytes.
[[gnu::optimize("O2")]] std::string RandomBytes(size_t size, unsigned seed) {
  std::string bytes(size + 8, '\0');
  char* out = bytes.data();
  unsigned long long state = (seed + 1ULL) * 0x9E3779B97F4A7C15;
  for (size_t at = 0; at < size; at += sizeof state) {
    state ^= state << 13;
    state ^= state >> 7;
    state ^= state << 17;
    __builtin_memcpy(out + at, &state, sizeof state);
  }
  bytes.resize(size);
  return bytes;
}

bool Eventually(const std::function<bool()>& condition, std::chrono::milliseconds timeout) {
  const auto deadline = std::chrono::steady_clock::now() + timeout;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return true;
}

pid_t StartApart(const std::string& program, std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), program);
  return platform::Spawn("setsid", arguments);  // It becomes the program, under the same id.
}

platform::ToolResult Shell(const std::string& command, std::chrono::seconds timeout) {
  return platform::RunTool("bash", {"-e", "-o", "pipefail", "-c", command}, timeout);
}

int FreePort() {
  constexpr int kCount = kLastPort + 1 - kFirstPort;
  static std::atomic<int> next = getpid() * 101 % kCount;  // Never the same one twice in a row.
  for (int tries = 0; tries < kCount; ++tries) {
    const int port = kFirstPort + next++ % kCount;
    const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
    const platform::UniqueFd probe(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (bind(probe.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
      return port;
    }
  }
  ADD_FAILURE() << "no free port";
  return 0;
}

}  // namespace test
