#include "ui/log/log_types.h"

#include <QDateTime>
#include <QLocale>

namespace ui {
namespace {

constexpr const char* kLabels[] = {"VERBOSE", "DEBUG", "MESSAGE", "WARNING", "ERROR", "CRITICAL"};
constexpr int kColumnWidth = 8;

}  // namespace

QString tsLogLevelLabel(TsLogLevel level) { return kLabels[static_cast<int>(level)]; }

std::optional<TsLogLevel> parseTsLogLevel(const QString& text) {
  const QString label = text.trimmed().toUpper();
  for (size_t level = 0; level < std::size(kLabels); ++level) {
    if (label == kLabels[level]) return static_cast<TsLogLevel>(level);
  }
  return std::nullopt;
}

QStringList formatLogRecord(const LogRecord& record) {
  const auto since_epoch = floor<std::chrono::milliseconds>(record.time.time_since_epoch());
  const QDateTime time = QDateTime::fromMSecsSinceEpoch(since_epoch.count());
  const QString prefix = "[" + QLocale::c().toString(time, "yyyy/MM/dd HH:mm:ss.zzz") + "] [" +
                         tsLogLevelLabel(record.level).leftJustified(kColumnWidth) + "] [" +
                         record.tag.leftJustified(kColumnWidth) + "] ";
  QStringList lines{prefix + record.message + (record.error ? " | " + *record.error : QString())};
  for (const QString& frame : QString(record.stackTrace).remove('\r').split('\n')) {
    if (!frame.trimmed().isEmpty()) lines << prefix + "  " + frame;
  }
  return lines;
}

}  // namespace ui
