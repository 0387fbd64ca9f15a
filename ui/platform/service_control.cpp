#include "ui/platform/service_control.h"

#include <unistd.h>

#include <QRegularExpression>
#include <QSet>

#include "common/deadline.h"
#include "common/files.h"
#include "common/json_object.h"
#include "platform/process.h"
#include "platform/system.h"
#include "ui/log/ts_log.h"
#include "ui/platform/detached.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

constexpr std::chrono::milliseconds kLookPause(200);

using Pids = QSet<QString>;

struct ToolOutput {
  int status;
  QString text;
};

std::optional<ToolOutput> run(const QString& tool, const QStringList& arguments) {
  std::vector<std::string> words;
  for (const QString& argument : arguments) words.push_back(argument.toStdString());
  const auto result = platform::RunTool(tool.toStdString(), words, platform::kNoToolTimeout);
  if (result.status < 0) {
    const std::string error = platform::ErrorText(errno);
    TsLog::w("app", tool + " 을 실행하지 못했다", error);
    return std::nullopt;
  }
  const QString text = QString::fromStdString(result.output);
  // Other programs' command lines may hold their passwords.
  const QString shown = tool == "ps" && result.status == 0 ? "" : text.simplified();
  TsLog::m("app", tool + " " + arguments.join(' ') + " → " + QString::number(result.status) + " " +
                      (shown.isEmpty() ? "" : "| " + shown));
  return ToolOutput{result.status, text};
}

QString escaped(QString path) {
  return path.replace(QRegularExpression(R"(([\\.\[\]()*+?^${}|]))"), R"(\\1)");
}

// One service's restart. Blocks.
class Restart {
 public:
  Restart(QString service, QString instance_name, std::chrono::milliseconds patience)
      : service_(std::move(service)),
        instance_name_(std::move(instance_name)),
        patience_(patience) {}

  // False when it could not even be asked to end.
  bool perform() {
    const std::optional<QString> program = launcherProgram();
    const QString command = program
                                ? escaped(*program)
                                : "([^ ]*/|" + escaped(bundlePath("Helpers/")) + ")?" + service_;
    pattern_ = QStringList{"-U", user_, "-f", "^" + command + "( -d)?$"};
    old_ = running();
    const auto killed = run("pkill", pattern_);
    if (!killed || killed->status > 1) return false;
    if (awaitReplacement()) return true;

    if (const Pids survivors = running() & old_; !survivors.isEmpty()) {
      TsLog::m("app", service_ + " 가 SIGTERM 에 안 죽었다 — 옛 PID 에 SIGKILL 로 간다");
      run("kill", QStringList("-9") + survivors.values());
    } else {
      TsLog::m("app", service_ + " 옛 것은 죽었고 새 것이 아직 없다 — 더 기다린다");
    }
    if (!awaitReplacement()) startAsLastResort();
    return true;
  }

 private:
  std::optional<QString> launcherProgram() const {
    const QStringList arguments{"-ww", "-U", user_, "-o", "command"};
    const auto list = run("ps", arguments);
    if (!list || list->status != 0) return std::nullopt;
    const std::optional<QString> path = launcherConfigPathFromPs(list->text, instance_name_);
    if (!path) return std::nullopt;
    if (const auto text = ReadWholeFile(path->toStdString())) {
      return launcherProgramFor(*text, service_);
    }
    TsLog::w("app", "launcher 설정(" + *path + ")을 읽지 못했다");
    return std::nullopt;
  }

  Pids running() const {
    const auto found = run("pgrep", pattern_);
    if (!found || found->status != 0) return {};
    const QStringList ids = found->text.simplified().split(' ', Qt::SkipEmptyParts);
    return Pids(ids.begin(), ids.end());
  }

  bool awaitReplacement() const {
    for (const Deadline deadline(patience_); !deadline.HasPassed();) {
      if (const Pids now = running(); !now.isEmpty() && !now.intersects(old_)) return true;
      std::this_thread::sleep_for(kLookPause);
    }
    return false;
  }

  void startAsLastResort() const {
    const std::optional<QString> program = launcherProgram();
    if (!program) return TsLog::w("app", service_ + " 재실행 경로를 못 찾았다 — 그대로 진행한다");
    TsLog::m("app", service_ + " 가 아직 없다 — launcher 가 떠 있어 한 번 더 기다린다");
    if (awaitReplacement()) return;
    try {
      startDetached(*program);
    } catch (const std::exception& error) {
      return TsLog::w("app", service_ + " 직접 재실행 실패 — 그대로 진행한다", error);
    }
    TsLog::m("app", service_ + " 직접 재실행(" + *program + ") → " +
                        (awaitReplacement() ? "살아났다" : "아직 안 보인다"));
  }

  const QString service_, instance_name_;
  const std::chrono::milliseconds patience_;
  const QString user_ = QString::number(getuid());
  QStringList pattern_;  // The arguments of pgrep and pkill.
  Pids old_;
};

}  // namespace

const char* nameOf(KillServicesResult result) {
  constexpr const char* kNames[] = {"ok", "failed", "elevationDenied"};
  return kNames[static_cast<int>(result)];
}

Task<KillServicesResult> killBackgroundServices(QString instance_name,
                                                std::chrono::milliseconds patience) {
  return runOnWorker([instance_name, patience] {
    // Of an installed copy the launcher may have been stopped, too.
    if (bundlePath("").startsWith("/Applications/")) {
      run("systemctl",
          {"--user", "--no-block", "start", "com.orvel." + instance_name + ".launcher.service"});
    }
    for (const char* service : {"ts3svc", "tsagent"}) {
      if (!Restart(service, instance_name, patience).perform()) return KillServicesResult::failed;
    }
    return KillServicesResult::ok;
  });
}

std::optional<QString> launcherConfigPathFromPs(const QString& ps_output,
                                                const QString& instance_name) {
  for (const QString& line : ps_output.split('\n')) {
    const QStringList fields = line.simplified().split(' ');
    if (fields.size() >= 3 && fields[0].section('/', -1) == "launcher" &&
        fields[1] == instance_name && fields[2].endsWith(".json")) {
      return fields[2];
    }
  }
  return std::nullopt;
}

std::optional<QString> launcherProgramFor(const std::string& description, const QString& service) {
  const std::optional<JsonObject> entries = JsonObject::Parse(description);
  if (!entries) TsLog::w("app", "launcher 설정 JSON 파싱 실패");
  if (!entries || !entries->IsObject()) return std::nullopt;
  for (const std::string& key : entries->GetKeys()) {
    const JsonObject entry = (*entries)[key];
    const auto program = entry.Find("program");
    if (entry.TextAt("name") == service.toStdString() && program && program->IsText() &&
        !std::string(*program).empty()) {
      return QString::fromStdString(*program);
    }
  }
  return std::nullopt;
}

}  // namespace ui
