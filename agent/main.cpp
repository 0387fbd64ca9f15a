// tsagent, which holds the user's accounts, drives and settings.
//
//   tsagent      as the launcher starts it
//   tsagent -d   in the foreground
//
// SIGTERM ends it at once. The mounts stay, and its next run adopts them. A user has only one.
#include <sys/stat.h>
#include <syslog.h>

#include <QCoreApplication>
#include <csignal>
#include <cstdlib>
#include <memory>

#include "agent/agent.h"
#include "agent/base/log.h"
#include "agent/commands/msg_processor.h"
#include "clientlib/ts3api.h"
#include "common/control/serving.h"
#include "common/files.h"
#include "common/guarded.h"
#include "common/http/curl_runtime.h"
#include "common/log_settings.h"
#include "common/places.h"
#include "common/process_waiter.h"
#include "common/text.h"
#include "platform/profile.h"
#include "platform/system.h"
#include "push/push_api.h"

namespace {

constexpr char kProgram[] = "tsagent";
constexpr int kFirstControlPort = 50878;

void OpenLog() {
  const bool reset = EnforceInstallLogLevelPolicy(GetLogIniPath(), kProductVersion);
  if (!OpenProcessLog("_tsagent_")) return WriteEvent(kProgram, LOG_ERR, "Failed to open the log");
  BindLogger(ModuleLogger());
  Push_BindLogger(ModuleLogger());
  TS3_SET_LOGMODULE(kLogAgent);
  CZServerSession::GetInstance().SetLogModule(kLogAgent);
  TS_LOG(MESSAGE, kLogAgent, "tsagent %s starts (log level policy: %d)", kProductVersion, reset);
}

bool Listen(agent::Agent& agent) {
  const std::string ini = GetSettingsPath("tsagent.ini");
  const auto note_error = [&ini](const char* text) {
    if (WritePrivateProfileString("AGENT", "LAST_ERROR", text, ini)) return;
    TS_LOG(ERROR, kLogAgent, "tsagent.ini cannot be written, errno = %d", errno);
  };
  note_error("");
  return StartControlServer(
      {.first_port = kFirstControlPort,
       .ini_path = ini,
       .log_tag = kLogAgent,
       .parse = [&agent](const std::string& text) { return MsgProcessor::Process(agent, text); },
       .on_failure = [&] { note_error("Failed to start server"); }});
}

// Null when what the agent has stored can't be read for now: it must not go on without. Whoever
// started it tries again.
std::unique_ptr<agent::Agent> LoadAgent() try {
  return std::make_unique<agent::Agent>();
} catch (const std::exception& error) {
  const std::string text =
      std::string("The stored drives or accounts cannot be read: ") + error.what();
  TS_LOG(ERROR, kLogAgent, "%s", text.c_str());
  WriteEvent(kProgram, LOG_ERR, text);
  std::fprintf(stderr, "%s\n", text.c_str());
  return nullptr;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 2 || (argc == 2 && !EqualsIgnoreCase(argv[1], "-d"))) {
    std::fputs("usage: tsagent [-d]\n", stderr);
    return EXIT_FAILURE;
  }
  if (argc == 1) EnterDaemon(kProgram);
  umask(S_IRWXG | S_IRWXO);  // All that it writes is the user's own business.
  std::signal(SIGPIPE, SIG_IGN);
  ProcessWaiter::NotifyOnSigterm();
  StartCurlOnce();

  QCoreApplication application(argc, argv);
  QCoreApplication::setOrganizationName("Orvel");
  QCoreApplication::setApplicationName("Tessara3");
  QCoreApplication::setApplicationVersion(kProductVersion);
  if (!CreateDirectoryRecursively(GetSettingsPath(""))) {
    WriteEvent(kProgram, LOG_ERR, "Failed to create the settings folder");
  }
  // Each agent would write the drives that it knows over those of the other.
  if (IsRunningAlready("tsagent.lock")) {
    constexpr char kRefusal[] = "This user's agent is running already";
    WriteEvent(kProgram, LOG_ERR, kRefusal);
    std::fprintf(stderr, "%s\n", kRefusal);
    return EXIT_FAILURE;
  }
  OpenLog();

  const std::unique_ptr<agent::Agent> agent = LoadAgent();
  if (agent && Listen(*agent)) {
    agent->status = AGENT_LISTENING;
    RunDetached(kLogAgent, "start-up", [&agent] { agent->StartUp(); });
    RunDetached(kLogAgent, "end", [] {
      ProcessWaiter::GetInstance().Wait();
      QMetaObject::invokeMethod(qApp, &QCoreApplication::quit, Qt::QueuedConnection);
    });
    QCoreApplication::exec();
    agent->mounts.Forget();
  }
  TS_LOG(MESSAGE, kLogAgent, "tsagent ends");
  Push_UnbindLogger();
  UnbindLogger();
  // Threads that wait for a stuck drive or server may still run: leave them their objects.
  std::quick_exit(agent ? EXIT_SUCCESS : EXIT_FAILURE);
}
