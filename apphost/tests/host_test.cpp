#include <gmock/gmock.h>

#include <QCoreApplication>
#include <QFileOpenEvent>

#include "apphost/event_shims.h"
#include "apphost/file_open_forward.h"
#include "apphost/instance_socket.h"
#include "apphost/secure_input_switch.h"
#include "ui/instance/instance_channel.h"
#include "ui/state/tests/loop.h"

namespace apphost {
namespace {

using testing::ElementsAre;

TEST(EventShims, PassACopyOnlyWhileThereIsATarget) {
  static std::vector<std::pair<char*, void*>> got;
  char text[] = "event";
  ts3_shim_callback(text, nullptr);
  ts3_shim_set_target([](char* copy, void* context) { got.emplace_back(copy, context); });
  ts_agent_shim_callback(text);
  ts3_shim_callback(nullptr, nullptr);
  ts3_shim_callback(text, &got);
  ts3_shim_set_target(nullptr);
  ts3_shim_callback(text, nullptr);
  text[0] = '-';
  ASSERT_EQ(got.size(), 1u);
  EXPECT_STREQ(got[0].first, "event");
  EXPECT_EQ(got[0].second, &got);
  ts3_shim_free(got[0].first);
}

TEST(Forwarding, WithoutAnInstanceOnlyQuitEndsTheStart) {
  EXPECT_EQ(QuickQuit::runIfRequested({"app", "--QUIT"}), 0);
  EXPECT_FALSE(QuickQuit::runIfRequested({"app", "--tray", "--quit"}));
  EXPECT_FALSE(FileLockListForward::runIfRequested({"app", "--filelocklist", "/a"}));
  EXPECT_EQ(InstanceSocket::send(ui::InstanceQuit(), std::string(104, 'a')).error, ENAMETOOLONG);
}

TEST(Forwarding, PathsArriveComposedAndAnOpenedFileWaitsForTheInstance) {
  FileOpenForward forward;
  qApp->installEventFilter(&forward);
  EXPECT_FALSE(forward.handleOpen({QUrl("https://a.test/b")}));
  QFileOpenEvent opened("/opened/e\u0301");
  QCoreApplication::sendEvent(qApp, &opened);

  ui::InstanceChannel instance;
  ASSERT_EQ(instance.acquire(), ui::SingleInstanceResult::primary);
  std::vector<std::string> paths;
  instance.listen([&](const ui::InstanceOp& op) { paths.push_back(op.path); });
  EXPECT_FALSE(FileLockListForward::runIfRequested({"app", "--filelocklist", ""}));
  EXPECT_EQ(FileLockListForward::runIfRequested({"app", "--FileLockList", "/asked/e\u0301"}), 0);
  ASSERT_TRUE(test::RunUntil([&] { return paths.size() == 2; }));
  EXPECT_THAT(paths, testing::UnorderedElementsAre("/asked/\u00e9", "/opened/\u00e9"));
}

TEST(SecureInputSwitch, IsOnOnlyWhileWantedAndInFront) {
  std::vector<bool> turns;
  {
    SecureInputSwitch input([&](bool on) { turns.push_back(on); });
    input.setWanted(true);
    EXPECT_TRUE(turns.empty());
    input.setApplicationActive(true);
    input.setWanted(true);
    input.setApplicationActive(false);
    input.setApplicationActive(true);
  }
  EXPECT_THAT(turns, ElementsAre(true, false, true, false));
}

}  // namespace
}  // namespace apphost
