#include "ui/app/app_logging.h"

#include <cstdio>

#include "common/places.h"
#include "ui/log/file_log_sink.h"
#include "ui/log/log_path.h"
#include "ui/log/ts_log.h"
#include "ui/state/task.h"

namespace ui {
namespace {

void onQtMessage(QtMsgType type, const QMessageLogContext& context, const QString& text) {
  // What goes wrong in a QML file comes as a mere warning.
  const bool from_qml = QLatin1String(context.file).endsWith(QLatin1String(".qml"));
  if (type == QtDebugMsg || type == QtInfoMsg) {
    TsLog::d("ui", text);
  } else if (type == QtWarningMsg && !from_qml) {
    TsLog::w("ui", text);
  } else {
    TsLog::c("ui", text);
  }
  std::fprintf(stderr, "%s\n", qUtf8Printable(qFormatLogMessage(type, context, text)));
}

}  // namespace

QString tsStartLine(TsLogLevel level, const std::optional<QString>& log_file) {
  return QString("시작 Tessara flavor=tessara version=%1 level=%2 log=%3")
      .arg(kProductVersion, tsLogLevelLabel(level),
           log_file.value_or("(경로 확인 불가 — 콘솔 전용)"));
}

void installLogging() {
  const auto level = parseTsLogLevel(qEnvironmentVariable("TS_LOG_LEVEL"));
  TsLog::install(level.value_or(TsLogLevel::message), {});
}

void attachLogFile(const std::optional<QString>& path) {
  if (!path) return;
  TsLog::addSink(std::make_shared<FileLogSink>(*path));
  TsLog::m("app", tsStartLine(TsLog::level(), tsLogFile()));
}

void installCrashHandlers() {
  qInstallMessageHandler(onQtMessage);
  setUnhandledErrorHandler(reportUnhandledError);
}

void reportUnhandledError(const std::exception_ptr& error) {
  TsLog::c("app", "처리되지 않은 비동기 오류", error);
}

}  // namespace ui
