// The fixture for tests of a really mounted drive over the server in memory.
//
//   using Rename = test::DriveTest;
//   INSTANTIATE_FOR_ALL_KINDS(Rename);
//   TEST_P(Rename, ...) { server->Put("a", "x"); Mount(); ...; ASSERT_TRUE(drive.Settle()); }
#pragma once

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <memory>
#include <string>

#include "filesystem/serverops/server_return.h"
#include "filesystem/tests/drive.h"
#include "platform/unique_fd.h"

namespace test {

// The parameter is the server's feature word.
class DriveTest : public testing::TestWithParam<unsigned long long> {
 protected:
  ~DriveTest() override;  // Heals the server first, so that nothing holds the unmount up.

  void Mount(const DriveOptions& options = {}) { drive.Mount(server, options); }
  // Waits for the server to be up to date, and mounts anew.
  void Remount(const DriveOptions& options = {});
  // Whoever waits for a server that is away or busy does so ten times as short.
  static void ShortenPatience() { ServerReturn::SetSecondForTest(std::chrono::milliseconds(100)); }
  bool Has(unsigned long long feature) const { return GetParam() & feature; }

  // Runs a bash command line in the drive's root and answers its output; a failure fails the test.
  std::string Sh(const std::string& command) const;

  const std::shared_ptr<MemoryServer> server = std::make_shared<MemoryServer>(GetParam());
  Drive drive;
};

std::string KindName(const testing::TestParamInfo<unsigned long long>& kind);

#define INSTANTIATE_FOR_KINDS(suite, ...) \
  INSTANTIATE_TEST_SUITE_P(, suite, testing::Values(__VA_ARGS__), test::KindName)
#define INSTANTIATE_FOR_ALL_KINDS(suite)                                           \
  INSTANTIATE_FOR_KINDS(suite, test::kRealIds, test::kStoredPaths, test::kPathIds, \
                        test::kReportsChanges, test::kAsyncListing)

// The errno of a system call that has just answered `result`; 0 when it succeeded.
inline int ErrnoOf(long long result) { return result < 0 ? errno : 0; }

// An open file. What fails, fails the test.
class OpenFile {
 public:
  OpenFile(const std::string& path, int flags);

  int fd() const { return fd_.get(); }
  void Write(std::string_view data, long long offset = 0) const;
  std::string Read(long long offset = 0, size_t length = 1 << 20) const;  // Less at the end.
  void Close() { fd_.reset(); }

 private:
  platform::UniqueFd fd_;
};

}  // namespace test
