#include <gtest/gtest.h>

#include "ui/app/app_shutdown.h"
#include "ui/app/command_line.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

TEST(CommandLine, OnlyTheFirstArgumentDecides) {
  EXPECT_EQ(parseTsArgs({}).mode, TsLaunchMode::normal);
  EXPECT_EQ(parseTsArgs({"--TRAY", "--quit"}).mode, TsLaunchMode::tray);
  EXPECT_EQ(parseTsArgs({"--installed", "--quit"}).mode, TsLaunchMode::unknown);
  EXPECT_EQ(parseTsArgs({"--filelocklist", " /a "}).fileLockPath(), " /a ");
  EXPECT_FALSE(parseTsArgs({"--filelocklist", " "}).fileLockPath());
  EXPECT_FALSE(parseTsArgs({"--filelocklist"}).fileLockPath());
  EXPECT_FALSE(parseTsArgs({"--tray", "/a"}).fileLockPath());
}

TEST(AppShutdown, GivesUpOnAStepThatHangs) {
  const LogCapture log;
  test::ManualClock clock;
  const Completer<> hung;
  AppShutdown shutdown(clock, {[&] { return hung.wait(); }});
  const Task<> first = shutdown.run("SIGTERM");
  EXPECT_TRUE(shutdown.run("SIGINT").isReady());
  clock.advance(2999ms);
  EXPECT_FALSE(first.isReady());
  clock.advance(1ms);
  EXPECT_TRUE(first.isReady());
  EXPECT_TRUE(log.has("3초를 넘겨") && !log.has("SIGINT"));
  hung.complete();
  test::settle();
}

TEST(AppShutdown, EndsAtAStepThatFails) {
  const LogCapture log;
  test::ManualClock clock;
  AppShutdown shutdown(clock, {[]() -> Task<> { throw std::runtime_error("first"); },
                               []() -> Task<> { throw std::runtime_error("second"); }});
  test::await(shutdown.run("SIGTERM"));
  EXPECT_TRUE(log.has("종료 정리 실패 | first") && !log.has("second"));
}

}  // namespace
}  // namespace ui
