#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdlib>

#include "common/files.h"
#include "common/text.h"
#include "platform/helper_channel.h"
#include "tests/system/service.h"

namespace test {

// What a service needs to mount through the FSKit stand-in. Make it before the service starts.
class FSKitMachine {
 public:
  // `helpers` is the folder of the service's program.
  explicit FSKitMachine(std::string helpers = BundlePath("Helpers"))
      : helpers_(std::move(helpers)) {
    setenv("TSFSEXT_SCRIPT", (files_ / "script").c_str(), 1);
    setenv("TS_PLATFORM_INI", (files_ / "platform.ini").c_str(), 1);
    StartHelper();
  }
  ~FSKitMachine() {
    StopHelper();
    unsetenv("TSFSEXT_SCRIPT");
    unsetenv("TS_PLATFORM_INI");
  }

  void StopHelper() {
    if (helper_ <= 0) return;
    kill(helper_, SIGKILL);
    waitpid(std::exchange(helper_, 0), nullptr, 0);
  }

  // See standins/fskit/script.h and platform/system_values.h.
  void Script(const std::string& json) const { Replace("script", JsonObject(json).ToText()); }
  void DescribePlatform(const std::string& ini) const { Replace("platform.ini", ini); }

  // The runs of the stand-in and the requests to it, of those that have `piece` in them.
  std::vector<std::string> Journal(const std::string& piece) const {
    auto lines = tokenize(ReadWholeFile(files_ / "script.journal").value_or(""), '\n');
    std::erase_if(lines, [&](const std::string& line) { return line.find(piece) == line.npos; });
    return lines;
  }

 private:
  void StartHelper() {
    const std::string name = platform::kMountPointHelperName;
    unlink(("/run/" + name + ".sock").c_str());
    helper_ = platform::Spawn(helpers_ + "/" + name, {});
    // It answers no test program, but only a listening one closes the connection on it.
    EXPECT_TRUE(Eventually([] {
      platform::CallMountPointHelper(platform::HelperOperation::kRemove, "");
      return errno == ECONNRESET || errno == EPIPE;
    }));
  }

  void Replace(const char* name, const std::string& content) const {
    EXPECT_TRUE(ReplaceFile(files_ / name, content, 0644, Durability::kSurvivesProcess));
  }

  const std::string helpers_;
  const TempDir files_;
  pid_t helper_ = 0;
};

}  // namespace test
