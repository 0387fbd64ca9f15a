// Apart from the other tests, whose large files take minutes under the thread sanitizer.
#include <gmock/gmock.h>

#include <thread>

#include "browse/tests/every_storage.h"

namespace test {
namespace {

TEST_P(EveryStorage, TransfersListingsAndCancelsRunSideBySide) {
  std::vector<std::jthread> threads;
  for (unsigned number = 0; number < 6; ++number) {
    threads.emplace_back([&, number] {
      const std::string name = std::to_string(number), data = RandomBytes(kMiB + number, number);
      browser_->Put(here_, name, data);
      const JsonObject file = browser_->Child(here_, name);
      const int64_t op = browser_->StartDownload(file, local_ / name);
      Take(tsbr_transfer_progress(op));
      tsbr_transfer_cancel(op);
      EXPECT_THAT(CodeOf(Browser::Await(op)), testing::AnyOf(0, TSBR_CANCELLED));
      EXPECT_TRUE(browser_->Content(file) == data);
    });
  }
}

}  // namespace
}  // namespace test
