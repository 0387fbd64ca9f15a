// What the interface's log is made of: levels, records, their lines, and the places they go to.
#pragma once

#include <QString>
#include <QStringList>
#include <chrono>
#include <optional>

namespace ui {

enum class TsLogLevel { verbose, debug, message, warning, error, critical };

// The level's name in upper case.
QString tsLogLevelLabel(TsLogLevel level);
// A level's name in any capitals, with or without blanks around it.
std::optional<TsLogLevel> parseTsLogLevel(const QString& text);

struct LogRecord {
  std::chrono::system_clock::time_point time;
  TsLogLevel level;
  QString tag;
  QString message;               // Redacted.
  std::optional<QString> error;  // Redacted.
  QString stackTrace;
};

// "[2025/03/07 09:05:02.041] [WARNING ] [app     ] message | error", and a line a stack frame.
QStringList formatLogRecord(const LogRecord& record);

// Called from any thread.
class LogSink {
 public:
  virtual ~LogSink() = default;
  virtual void write(const LogRecord& record) = 0;
  // Returns when all is written; later records are ignored.
  virtual void close() = 0;
};

}  // namespace ui
