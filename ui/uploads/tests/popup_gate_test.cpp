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
  void Tick() { clock_.Advance(400ms); }
  bool HasEnded() { return started_.back()->WaitUntilEnded(30s); }

  const TempDir folder_;
  ManualClock clock_;
  UploadEvents service_;
  FakeAgentChannel agent_;
  UploadsController uploads_{{clock_, service_, &agent_, [](const UploadItem&) { return true; }}};
  Value<AsyncValue<bool>> wanted_{AsyncValue<bool>::Data(true)};
  int reloads_ = 0;
  Completer<bool> allowed_;
  std::vector<std::shared_ptr<platform::ChildProcess>> started_;
  UploadPopupGate gate_{
      {uploads_, wanted_, [this] { ++reloads_; }, [this] { return allowed_.Wait(); },
       [this] { return started_.emplace_back(spawnUploadPopupProcess(folder_ / "popup")); }}};
};

TEST_F(PopupGate, OneStartsForEachRunAndEndsWithTheSetting) {
  allowed_.Complete(true);
  for (const size_t run : {1, 2}) {
    for (const char* name : {"a", "b"}) {
      service_.Begin(name);
      Tick();
    }
    service_.Finish("a");
    service_.Finish("b");
    Tick();
    EXPECT_EQ(started_.size(), run);
  }
  EXPECT_TRUE(started_.front()->WaitUntilEnded(30s));
  wanted_.Set(AsyncValue<bool>::Data(false));
  EXPECT_TRUE(HasEnded());
}

TEST_F(PopupGate, ItEndsWhenTheFailuresThatItShowsWereCancelledHere) {
  allowed_.Complete(true);
  service_.Fail("failed");
  service_.Begin("running");
  Tick();
  Await(uploads_.cancel({"Work/failed"}));
  EXPECT_FALSE(started_.back()->WaitUntilEnded(50ms));
  service_.Finish("running");
  Tick();
  EXPECT_TRUE(HasEnded());
}

TEST_F(PopupGate, NoneStartsUnderFSKit) {
  allowed_.Complete(false);
  service_.Begin("a");
  Tick();
  EXPECT_TRUE(started_.empty());
}

TEST_F(PopupGate, NoneStartsWhenTheSettingGoesOffMeanwhile) {
  service_.Begin("a");
  wanted_.Set(AsyncValue<bool>::Data(false));
  allowed_.Complete(true);
  Tick();
  EXPECT_TRUE(started_.empty());
}

TEST_F(PopupGate, SettingsThatCouldNotBeReadAreAskedForOnce) {
  wanted_.Set(AsyncValue<bool>::Failure(std::make_exception_ptr(std::runtime_error("no agent"))));
  service_.Begin("a");
  service_.Begin("b");
  Tick();
  EXPECT_EQ(reloads_, 1);
}

}  // namespace
}  // namespace test
