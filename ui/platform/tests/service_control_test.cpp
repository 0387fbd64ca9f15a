#include "ui/platform/service_control.h"

#include <gmock/gmock.h>

#include <csignal>

#include "connectors/webdav/tests/apache_storage.h"
#include "tests/support/virtual_desktop.h"
#include "tests/system/service.h"
#include "ui/instance/tests/stranger.h"
#include "ui/ipc/bootstrap.h"
#include "ui/ipc/channels.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::await;
using test::BundlePath;
using test::Eventually;

std::string description(const std::string& service, const std::string& agent) {
  return JsonOf({{"0", JsonOf({{"name", "ts3svc"}, {"program", service}})},
                 {"1", JsonOf({{"name", "tsagent"}, {"program", agent}})}})
      .ToText();
}

std::string pids(const std::string& pattern) {
  return test::Shell("pgrep -f '^" + pattern + "$'").output;
}

// A program that does nothing and has that command line, as a command of the shell.
std::string idler(const std::string& command_line, const char* prefix = "") {
  return std::string(prefix) + "perl -e '$0 = q(" + command_line + "); sleep 100' &> /dev/null &";
}

class ServiceControlTest : public testing::Test {
 protected:
  ~ServiceControlTest() override {
    test::Shell("kill -9 $(pgrep -f '^[^ ]*(launcher|ts3svc|tsagent)( |$)')");
    if (HasFailure()) std::cerr << log_.text();
  }

  const LogCapture log_{TsLogLevel::message};
  const test::TempDir folder_;
};

TEST_F(ServiceControlTest, ARestartDuringAHungUploadKeepsTheFile) {
  const std::string service = BundlePath("Helpers/ts3svc"), agent = BundlePath("Helpers/tsagent");
  test::WriteFile(folder_ / "programs.json", description(service, agent));
  test::Process launcher(BundlePath("Helpers/launcher"), {"Tessara3", folder_ / "programs.json"});
  SystemClock clock;
  Channels channels;
  Bootstrap gate(channels, clock);
  gate.start();
  ASSERT_TRUE(test::RunUntil([&] { return gate.state().ready(); }));

  test::ApacheStorage storage;
  const test::Drive drive("Work", storage.Drive());
  test::WriteFile(folder_ / "request", drive.request().ToText());
  ASSERT_EQ(test::Shell(BundlePath("Helpers/ts3request") + " < " + folder_ / "request").status, 0);
  int uploads = 0;
  QObject::connect(&channels.fs(), &FsChannel::received,
                   [&](const FsEvent& event) { uploads += event.method == "upload"; });
  FILE* file = fopen((drive / "only copy").c_str(), "we");
  ASSERT_TRUE(file);
  storage.Freeze();
  fputs("precious", file);
  ASSERT_EQ(fclose(file), 0);
  ASSERT_TRUE(test::RunUntil([&] { return uploads > 0; }));
  const std::string old_service = pids(service), old_agent = pids(agent);

  EXPECT_EQ(await(killBackgroundServices("Tessara3")), KillServicesResult::ok);
  EXPECT_EQ(log_.count("] pkill "), 2);
  EXPECT_FALSE(log_.has("SIGKILL") || log_.has("더 기다린다"));
  EXPECT_NE(pids(service), old_service);
  EXPECT_NE(pids(agent), old_agent);
  EXPECT_TRUE(Eventually(
      [] { return test::KeptCopies("only copy") == std::vector<std::string>{"precious"}; }));

  gate.retry();
  EXPECT_TRUE(test::RunUntil([&] { return gate.state().ready(); }));
  await(channels.agent().shutdown());
  await(channels.fs().shutdown());
}

TEST_F(ServiceControlTest, AStubbornServiceIsKilledAndStartedDirectly) {
  const std::string service = folder_ / "a+b/ts3svc", agent = folder_ / "tsagent";
  for (const std::string& program : {service, agent}) {
    test::WriteFile(program, "#!/usr/bin/perl\n$0 = '" + program + "'; sleep 100");
  }
  test::WriteFile(folder_ / "programs.json", description(service, agent));
  test::Shell("chmod +x " + service + " " + agent + "; " +
              idler("launcher Tessara3 " + folder_ / "programs.json") +
              idler(service + " -c 1 Work") + idler(service + " -d", "trap '' TERM; "));
  ASSERT_TRUE(Eventually([&] {
    return !pids(".*/ts3svc -d").empty() && !pids(".*/ts3svc -c 1 Work").empty() &&
           !pids("launcher .*").empty();
  }));

  EXPECT_EQ(await(killBackgroundServices("Tessara3", 300ms)), KillServicesResult::ok);
  EXPECT_TRUE(log_.has("ts3svc 가 SIGTERM 에 안 죽었다"));
  EXPECT_EQ(pids(".*/ts3svc -d"), "");
  EXPECT_NE(pids(".*/ts3svc -c 1 Work"), "");
  EXPECT_TRUE(Eventually([&] { return !pids("[^ ]*/ts3svc").empty() && !pids(agent).empty(); }));
}

TEST_F(ServiceControlTest, AnotherUsersProcessesAreIgnored) {
  test::WriteFile("/tmp/x.json", description("/tmp/planted", "/tmp/planted"));
  test::Shell(idler("launcher Tessara3 /tmp/x.json", test::kAsStranger) +
              idler("/x/ts3svc", test::kAsStranger));
  ASSERT_TRUE(
      Eventually([] { return !pids("launcher .*").empty() && !pids("/x/ts3svc").empty(); }));

  EXPECT_EQ(await(killBackgroundServices("Tessara3", 1ms)), KillServicesResult::ok);
  EXPECT_FALSE(log_.has("planted"));
  EXPECT_EQ(log_.count("재실행 경로를 못 찾았다"), 2);
  EXPECT_NE(pids("/x/ts3svc"), "");
}

TEST_F(ServiceControlTest, FailsWithoutTheTools) {
  const QByteArray path = qgetenv("PATH");
  qputenv("PATH", "/none");
  EXPECT_EQ(await(killBackgroundServices("Tessara3")), KillServicesResult::failed);
  qputenv("PATH", path);
}

TEST(LauncherDescription, IsFoundByTheWholeCommandLine) {
  EXPECT_EQ(launcherConfigPathFromPs("x/nolauncher T /a.json\nlauncher U /b.json\n"
                                     "launcher T /c d.json\n  /x/launcher  T /e.json\n",
                                     "T"),
            "/e.json");
  EXPECT_EQ(launcherProgramFor(R"({"0":1,"1":{"name":"s","program":""},"2":{"name":"s","program":5},
                                   "3":{"name":"s","program":"/p"}})",
                               "s"),
            "/p");
}

}  // namespace
}  // namespace ui
