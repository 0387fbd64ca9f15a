// What the tests of the spool share.
#pragma once

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>

#include "common/files.h"
#include "filesystem/dormant/spool/entry.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/write.h"
#include "tests/support/support.h"

namespace test {

inline constexpr char kVolume[] = "volume";

// A spool is configured once and for good, so whatever needs one runs in a process of its own.
// What fails there fails the test.
inline void InOwnProcess(const std::function<void()>& body) {
  fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    try {
      body();
    } catch (...) {
      ADD_FAILURE() << "an exception";
    }
    fflush(nullptr);
    _exit(testing::Test::HasFailure());
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_TRUE(status == 0 || (WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL)) << status;
}

// Ends such a process as `kill -9` does, unless it has a failure to report.
inline void Die() {
  if (!testing::Test::HasFailure()) raise(SIGKILL);
}

inline tsspool::Entry Version(const std::string& path, const std::string& content,
                              unsigned long long seq = 1, const std::string& session = "earlier") {
  return {.remote_path = path,
          .volume_key = kVolume,
          .size = std::ssize(content),
          .content_at_ms = 1000,
          .session = session,
          .seq = seq};
}

// Writes an entry and answers its uuid.
inline std::string Spool(const std::string& dir, const tsspool::Entry& entry,
                         const std::string& content) {
  std::string uuid;
  const auto save = [&](const std::string& partial) {
    WriteFile(partial, content);
    return AERROR::SUCCESS;
  };
  EXPECT_EQ(tsspool::Write(dir, entry, save, &uuid, 0), AERROR::SUCCESS);
  return uuid;
}

// The folder's entries as "path=content", sorted; with a key, that member in place of the content.
inline std::vector<std::string> Entries(const std::string& dir, const char* key = nullptr) {
  std::vector<std::string> lines;
  for (const std::string& uuid : tsspool::ListFiles(dir, ".json")) {
    const tsspool::EntryFiles files(dir, uuid);
    const auto record = JsonObject::Parse(ReadWholeFile(files.sidecar).value_or(""));
    if (!record) continue;  // It has just been removed.
    lines.push_back(record->TextAt("remote_path") + "=" +
                    (key ? record->TextAt(key) : ReadWholeFile(files.payload).value_or("<none>")));
  }
  std::ranges::sort(lines);
  return lines;
}

}  // namespace test
