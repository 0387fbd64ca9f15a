#include "ui/drives/refused_sign_ins.h"

#include <gmock/gmock.h>

#include "ui/ffi/tests/fake_channels.h"

namespace test {
namespace {

TEST(RefusedSignIns, AreToldOncePerMount) {
  FakeFsChannel service;
  ui::RefusedSignIns sign_ins(service);
  std::vector<QString> told;
  QObject::connect(&sign_ins, &ui::RefusedSignIns::refused,
                   [&](const QString& drive) { told.push_back(drive); });
  const auto send = [&](const JsonObject& data) {
    service.publish(JsonOf({{"cmd", "fs_event"}, {"data", data}}));
  };
  const auto fail = [&](const char* drive, const char* result) {
    send(JsonOf({{"method", "error"}, {"drive_label", drive}, {"message", result}}));
  };
  fail("Work", "AERROR::TIMEDOUT");
  fail("Work", "AERROR::AUTH_FAILED");
  fail("Work", "AERROR::AUTH_FAILED");
  fail("Home", "AERROR::AUTH_FAILED");
  send(JsonOf({{"method", "connected"}, {"name", "Work"}}));
  fail("Work", "AERROR::AUTH_FAILED");
  EXPECT_THAT(told, testing::ElementsAre("Work", "Home", "Work"));
}

}  // namespace
}  // namespace test
