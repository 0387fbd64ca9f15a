// A session on each kind of storage in turn.
#pragma once

#include <filesystem>

#include "browse/tests/browser.h"
#include "connectors/tests/conformance.h"

namespace test {

constexpr size_t kMiB = 1 << 20;

// The fixture's own connection acts behind the session's back.
class EveryStorage : public ConformanceFixture {
 protected:
  void SetUp() override;

  // So large that no transfer of it ends before the test has stepped in.
  std::string HugeLocalFile() {
    WriteFile(local_ / "huge", "");
    std::filesystem::resize_file(local_ / "huge", 256 * kMiB);
    return local_ / "huge";
  }

  JsonObject Changed(char* result) {
    const JsonObject answer = Take(result);
    EXPECT_EQ(CodeOf(answer), 0) << answer.ToText();
    return answer["file"].Copy();
  }

  std::optional<Browser> browser_;
  std::string here_;
  TempDir local_;
};

}  // namespace test
