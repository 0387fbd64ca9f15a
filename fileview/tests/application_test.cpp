#include <fcntl.h>
#include <sys/wait.h>

#include <QCryptographicHash>
#include <QDateTime>
#include <QDir>
#include <QLocalSocket>
#include <QStandardPaths>
#include <csignal>

#include "fileview/app/run_guard.h"
#include "platform/unique_fd.h"
#include "widgets/tests/host.h"

namespace {

class Instance : public testing::Test {
 protected:
  Instance() { setenv("USER", "ann", 1); }

  pid_t Start() {
    const platform::UniqueFd output(open(said.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
    const pid_t pid = platform::Spawn(host, {}, output.get(), platform::Streams::kOutputOnly);
    EXPECT_TRUE(HasSaid("running\n"));
    return pid;
  }
  bool HasSaid(const std::string& text) {
    return test::Eventually([&] { return test::ReadFile(said) == text; });
  }
  std::string Send(const std::string& op) {
    return test::Shell(host + " " + op + " 2> /dev/null").output;
  }

  const test::TempDir folder;
  const std::string host = test::BuildPath("tests/instance_host"), said = folder / "said";
};

TEST_F(Instance, ASecondStartReachesEveryWindowAndTakesOverAfterAKill) {
  pid_t first = Start();
  EXPECT_EQ(Send("show"), "sent\n");
  EXPECT_TRUE(HasSaid("running\nshow\nshow\n"));
  kill(first, SIGKILL);
  waitpid(first, nullptr, 0);

  first = Start();
  // A frame in two pieces, with another sender in between.
  QByteArray frame;
  QDataStream stream(&frame, QIODevice::WriteOnly);
  stream << QString(R"({"op": "show"})");
  QLocalSocket slow;
  slow.connectToServer("/tmp/OVLib_ann");
  slow.write(frame.left(9));
  slow.flush();
  EXPECT_EQ(Send("restart"), "sent\n");
  slow.write(frame.mid(9));
  slow.flush();
  EXPECT_TRUE(HasSaid("running\nshow\nshow\n"));

  EXPECT_EQ(Send("quit"), "sent\n");
  int status = -1;
  waitpid(first, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST_F(Instance, AWorkerWaitsWhileItsErrorIsShown) {
  EXPECT_EQ(Send("complain"), "refused\nwent on\n");
}

TEST_F(Instance, TheAccountClientFollowsTheLanguage) {
  EXPECT_EQ(test::Shell(host + " speak 2> /dev/null").output, "en\nde_DE\n");
}

TEST(RunGuard, TakesOverOnlyWhatNoProcessOfThisMachineCanHold) {
  RunGuard guard("key"), other("key");
  EXPECT_FALSE(guard.IsAnotherRunning());
  ASSERT_TRUE(other.TryToRun());
  EXPECT_TRUE(guard.IsAnotherRunning());
  other.Release();

  const QString path = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) +
                       "/orvel/runguard/" +
                       QCryptographicHash::hash("key", QCryptographicHash::Sha1).toHex() + ".lock";
  const std::tuple<const char*, int, bool> cases[] = {
      {"1\nhost\nelsewhere\n0123456789\n", 0, true}, {"", -60, false}, {"", 6, true}};
  for (const auto& [content, age, taken] : cases) {
    test::WriteFile(path.toStdString(), content);
    QFile file(path);
    ASSERT_TRUE(
        file.open(QFile::ReadWrite) &&
        file.setFileTime(QDateTime::currentDateTime().addSecs(-age), QFile::FileModificationTime));
    EXPECT_EQ(guard.TryToRun(), taken) << content << age;
    guard.Release();
  }
}

}  // namespace
