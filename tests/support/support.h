// What nearly every test needs. A helper that can't do its job fails the running test. Programs
// that are linked with it start only in tests/support/sandbox.
#pragma once

#include <chrono>
#include <functional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "common/aerror.h"
#include "platform/process.h"

namespace result_codes {
void PrintTo(AERROR code, std::ostream* out);  // Failures show a code by its name.
}

namespace test {

// A fresh folder, removed with its content.
class TempDir {
 public:
  TempDir();
  TempDir(const TempDir&) = delete;
  TempDir& operator=(const TempDir&) = delete;
  ~TempDir();

  const std::string& path() const { return path_; }
  std::string operator/(std::string_view name) const { return path_ + "/" + std::string(name); }

 private:
  std::string path_;
};

std::string SourcePath(std::string_view below_checkout);
std::string BuildPath(std::string_view below_build_folder);
std::string BundlePath(std::string_view below_contents);  // "Helpers/ts3svc"

void WriteFile(const std::string& path, std::string_view content);  // Creates the folders too.
std::string ReadFile(const std::string& path);
bool Exists(const std::string& path);

// Bytes without a pattern, the same for the same seed.
std::string RandomBytes(size_t size, unsigned seed = 1);

// Whether `condition` came true in time, on a busy machine as well.
[[nodiscard]] bool Eventually(const std::function<bool()>& condition,
                              std::chrono::milliseconds timeout = std::chrono::minutes(2));

// Starts a program that may be stopped for a while, in a session of its own: when the first process
// of a test's group ends, the system hangs up on the stopped ones. The caller collects it.
pid_t StartApart(const std::string& program, std::vector<std::string> arguments);

// Runs a bash command line that stops at the first failure.
platform::ToolResult Shell(const std::string& command,
                           std::chrono::seconds timeout = std::chrono::seconds(120));

// A loopback port of those in ports.h that nobody listens on.
int FreePort();

}  // namespace test
