#include "ui/uploads/spool_cli.h"

#include <QFileInfo>
#include <QProcess>

#include "ui/log/ts_log.h"

namespace ui {
namespace {

constexpr std::chrono::seconds kTimeLimit{20};

struct ToolOutput {
  int exitCode;
  QStringList out, errors;  // Lines.
};

QStringList lines(const QByteArray& bytes) {
  return QString::fromUtf8(bytes).replace("\r\n", "\n").split('\n');
}

// Throws when it can't be started. The process has no owner, whose end would kill it.
Task<ToolOutput> runSpoolCommandDirectly(const QString& path, const QStringList& arguments) {
  const Completer<ToolOutput> ended;
  auto* const tool = new QProcess;
  QObject::connect(tool, &QProcess::errorOccurred, tool,
                   [tool, ended](QProcess::ProcessError error) {
                     if (error != QProcess::FailedToStart) return;
                     ended.fail(std::make_exception_ptr(std::runtime_error("ProcessException")));
                     tool->deleteLater();
                   });
  QObject::connect(
      tool, qOverload<int, QProcess::ExitStatus>(&QProcess::finished), tool,
      [tool, ended](int code, QProcess::ExitStatus status) {
        ended.complete({status == QProcess::NormalExit ? code : -1,
                        lines(tool->readAllStandardOutput()), lines(tool->readAllStandardError())});
        tool->deleteLater();
      });
  tool->start(path, QStringList("spool") + arguments);
  tool->closeWriteChannel();
  return ended.wait();
}

std::optional<QString> after(const QString& beginning, const QStringList& lines) {
  for (const QString& line : lines) {
    if (line.startsWith(beginning)) return line.mid(beginning.size());
  }
  return std::nullopt;
}

QString firstLine(const QStringList& lines) {
  for (const QString& line : lines) {
    if (!line.trimmed().isEmpty()) return line.trimmed();
  }
  return {};
}

SpoolListResult listOf(const ToolOutput& output) {
  using enum SpoolListResult::Kind;
  if (const auto reason = after("spool list failed: ", output.errors)) {
    return {.kind = failed, .reason = reason->trimmed()};
  }
  ParsedSpoolList parsed = parseSpoolListCounted(output.out.join('\n'));
  if (output.exitCode != 0 || !parsed.entries) {
    TsLog::m("app", "spool list: no spool, exit=" + QString::number(output.exitCode) + " " +
                        firstLine(output.errors));
    return {};
  }
  TsLog::m("app", QString("spool list: entries=%1 dropped=%2 merged=%3")
                      .arg(parsed.entries->size())
                      .arg(parsed.dropped)
                      .arg(parsed.merged));
  return {.kind = listed, .entries = std::move(*parsed.entries)};
}

SpoolActionResult outcomeOf(const QString& verb, const QString& uuid, const ToolOutput& output) {
  if (output.exitCode == 0) return {true, after("Extracted to ", output.out).value_or("")};
  const QString exit = "exit " + QString::number(output.exitCode), first = firstLine(output.errors);
  // What the tool says of an extraction names the user's folders.
  TsLog::w("app", "spool " + verb + ": " + exit + " uuid=" + uuid +
                      (verb == "extract" ? "" : " " + first));
  const QString reason =
      after("spool " + verb + " failed: ", output.errors).value_or(first).trimmed();
  return {false, reason.isEmpty() ? exit : reason};
}

}  // namespace

QString bundledTs3cmdPath(const QString& executable) {
  if (executable.section('/', -2, -2) != "MacOS") return {};
  return executable.section('/', 0, -3) + "/Helpers/ts3cmd";
}

bool SpoolCli::available() const { return !path_.isEmpty() && QFileInfo(path_).isFile(); }

Task<SpoolListResult> SpoolCli::list() const {
  SpoolListResult result;
  if (!available()) co_return result;
  const QStringList arguments = {"list", "--json"};
  try {
    const ToolOutput output =
        co_await withTimeout(clock_, kTimeLimit, runSpoolCommandDirectly(path_, arguments));
    result = listOf(output);
  } catch (const TimeoutException&) {
    result.kind = SpoolListResult::Kind::failed;
    result.reason = "timeout";
  } catch (const std::exception&) {
    TsLog::w("app", "spool list: the tool did not start");
  }
  co_return result;
}

Task<SpoolActionResult> SpoolCli::act(SpoolAction action, QString uuid, QString folder) const {
  SpoolActionResult result;
  if (!available() || !isValidSpoolUuid(uuid)) {
    result.text = available() ? "invalid uuid" : "unavailable";
    co_return result;
  }
  const bool extracts = action == SpoolAction::extract;
  const QString verb = extracts ? "extract" : action == SpoolAction::requeue ? "requeue" : "delete";
  QStringList arguments = {verb, uuid};
  if (extracts) arguments << folder;
  try {
    Task<ToolOutput> run = runSpoolCommandDirectly(path_, arguments);
    if (!extracts) run = withTimeout(clock_, kTimeLimit, std::move(run));
    const ToolOutput output = co_await run;
    result = outcomeOf(verb, uuid, output);
  } catch (const TimeoutException&) {
    result.text = "timeout";
  } catch (const std::exception& error) {
    result.text = error.what();
  }
  co_return result;
}

}  // namespace ui
