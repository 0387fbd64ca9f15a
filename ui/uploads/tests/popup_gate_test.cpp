#include <gmock/gmock.h>

#include "platform/child_process.h"
#include "tests/support/support.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"
#include "ui/uploads/tests/upload_events.h"
#include "ui/uploads/upload_popup_gate.h"
#include "ui/uploads/uploads_controller.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using namespace ui;

class PopupGate : public testing::Test {
 protected:
  PopupGate() {
    WriteFile(folder_ / "popup", "#!/bin/sh\nexec sleep 600\n");
    Shell("chmod +x " + folder_ / "popup");
  }
  void tick() { clock_.advance(400ms); }
  bool hasEnded() { return started_.back()->WaitUntilEnded(30s); }

  const TempDir folder_;
  ManualClock clock_;
  UploadEvents service_;
  FakeAgentChannel agent_;
  UploadsController uploads_{{clock_, service_, &agent_, [](const UploadItem&) { return true; }}};
  Value<AsyncValue<bool>> wanted_{AsyncValue<bool>::data(true)};
  int reloads_ = 0;
  Completer<bool> allowed_;
  std::vector<std::shared_ptr<platform::ChildProcess>> started_;
  UploadPopupGate gate_{
      {uploads_, wanted_, [this] { ++reloads_; }, [this] { return allowed_.wait(); },
       [this] { return started_.emplace_back(spawnUploadPopupProcess(folder_ / "popup")); }}};
};

TEST_F(PopupGate, OneStartsForEachRunAndEndsWithTheSetting) {
  allowed_.complete(true);
  for (const size_t run : {1, 2}) {
    for (const char* name : {"a", "b"}) {
      service_.begin(name);
      tick();
    }
    service_.finish("a");
    service_.finish("b");
    tick();
    EXPECT_EQ(started_.size(), run);
  }
  EXPECT_TRUE(started_.front()->WaitUntilEnded(30s));
  wanted_.set(AsyncValue<bool>::data(false));
  EXPECT_TRUE(hasEnded());
}

TEST_F(PopupGate, ItEndsWhenTheFailuresThatItShowsWereCancelledHere) {
  allowed_.complete(true);
  service_.fail("failed");
  service_.begin("running");
  tick();
  await(uploads_.cancel({"Work/failed"}));
  EXPECT_FALSE(started_.back()->WaitUntilEnded(50ms));
  service_.finish("running");
  tick();
  EXPECT_TRUE(hasEnded());
}

TEST_F(PopupGate, NoneStartsUnderFSKit) {
  allowed_.complete(false);
  service_.begin("a");
  tick();
  EXPECT_TRUE(started_.empty());
}

TEST_F(PopupGate, NoneStartsWhenTheSettingGoesOffMeanwhile) {
  service_.begin("a");
  wanted_.set(AsyncValue<bool>::data(false));
  allowed_.complete(true);
  tick();
  EXPECT_TRUE(started_.empty());
}

TEST_F(PopupGate, SettingsThatCouldNotBeReadAreAskedForOnce) {
  wanted_.set(AsyncValue<bool>::failure(std::make_exception_ptr(std::runtime_error("no agent"))));
  service_.begin("a");
  service_.begin("b");
  tick();
  EXPECT_EQ(reloads_, 1);
}

}  // namespace
}  // namespace test
