// What the whole-system tests of the mount service share.
#pragma once

#include <fcntl.h>
#include <gmock/gmock.h>

#include <csignal>
#include <future>

#include "common/control/result_codes.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "platform/unique_fd.h"
#include "tests/system/service.h"

namespace test {

class ServiceTest : public testing::Test {
 protected:
  using Clock = std::chrono::steady_clock;

  // A drive over the folder `source_ / name`.
  Drive LocalDrive(const std::string& name) {
    std::filesystem::create_directory(source_ / name);
    return Drive(name, source_ / name);
  }

  int CountDrives() { return service_.Ask(JsonOf({{"cmd", "numbers_of_drive"}})); }
  int AskAboutPath(const char* command, const std::string& path) {
    return service_.Ask(JsonOf({{"cmd", command}, {"data", JsonOf({{"path", path}})}}));
  }

  int SetLogLevel(const char* level) {
    return service_.Ask(JsonOf({{"cmd", "set_loglevel"}, {"data", JsonOf({{"level", level}})}}));
  }

  JsonObject AwaitStep(const char* method, const Drive& drive) {
    return service_.AwaitFsEvent(JsonOf({{"method", method}, {"drive", drive.path()}}));
  }

  // Writes through the drive and sees the file arrive in `folder`.
  void ExpectServes(const Drive& drive, const std::string& folder) {
    const std::string name = "proof" + std::to_string(++proofs_);
    const std::string content = RandomBytes(100'000, proofs_);
    WriteFile(drive / name, content);
    service_.AwaitUpload(drive / name);
    EXPECT_TRUE(ReadFile(folder + "/" + name) == content) << drive / name;
  }
  void ExpectServes(const Drive& drive) { ExpectServes(drive, source_ / drive.name()); }

  // The file is saved without the server's help; only the clean-up after it would wait for that.
  void ThawOnceKept(Storage& storage, const std::string& name) {
    EXPECT_TRUE(Eventually([&] { return !KeptCopies(name).empty(); }));
    storage.Thaw();
  }

  void ExpectNothingLeft() {
    EXPECT_TRUE(Eventually([] { return Service::Leftovers().empty(); })) << Service::Leftovers();
    EXPECT_EQ(CountDrives(), 0);
  }

  const TempDir source_;
  Service service_;

 private:
  int proofs_ = 0;
};

}  // namespace test
