#include "service/drives/upload_linger.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <thread>
#include <vector>

#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;

TEST(UploadsAtLogOut, TheUserLingersOnlyWhileLongUploadsRunAndOnlyUnlessHeDoesAnyway) {
  const test::TempDir folder;
  const std::string calls = folder / "calls";
  const std::string path = std::getenv("PATH");
  setenv("PATH", (folder.path() + ":" + path).c_str(), 1);
  // Never freed: their threads may still be at their end.
  static auto& kept = *new std::vector<std::unique_ptr<UploadLinger>>;
  for (const auto& [lingers, upload, expected] :
       {std::tuple{"no", 1500ms, "show-user enable-linger disable-linger "},
        {"yes", 500ms, "show-user "},
        {"no", 50ms, ""}}) {
    test::WriteFile(calls, "");
    test::WriteFile(folder / "loginctl",
                    "#!/bin/sh\necho -n \"$1 \" >> " + calls + "\necho Linger=" + lingers + "\n");
    ASSERT_EQ(test::Shell("chmod 755 " + folder / "loginctl").status, 0);
    const auto& linger =
        kept.emplace_back(std::make_unique<UploadLinger>(folder / "ini", 400ms, 800ms));
    const auto end = std::chrono::steady_clock::now() + upload;
    do {
      linger->NoteUpload();
      std::this_thread::sleep_for(20ms);
    } while (std::chrono::steady_clock::now() < end);
    EXPECT_EQ(test::ReadFile(calls).find("disable"), std::string::npos);
    EXPECT_TRUE(test::Eventually([&] { return test::ReadFile(calls) == expected; }))
        << test::ReadFile(calls);
    std::this_thread::sleep_for(500ms);
    EXPECT_EQ(test::ReadFile(calls), expected);
  }
  setenv("PATH", path.c_str(), 1);
}

}  // namespace
