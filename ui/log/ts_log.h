// The interface's logger. Any thread may log; a call never throws.
//
//   TsLog::m("app", "종료 " + reason);
//   } catch (const std::exception& error) { TsLog::w("ipc", "get_settings 실패", error); }
//   if (TsLog::isOn(TsLogLevel::verbose)) TsLog::v("ipc", "send payload=" + text);
//
// The values of sensitive keys are masked in the message and in the error (redactor.h).
#pragma once

#include <exception>
#include <memory>
#include <vector>

#include "ui/log/log_types.h"

namespace ui {

class TsLog {
 public:
  // The text form of what went wrong, or nothing.
  struct Error {
    Error() {}
    Error(const std::exception& error) : text(error.what()) {}
    Error(const std::exception_ptr& error);  // Also knows a thrown AERROR.
    Error(const QString& error) : text(error) {}
    Error(const std::string& error) : text(QString::fromStdString(error)) {}
    Error(const char* error) : text(error) {}

    std::optional<QString> text;
  };
  using Sinks = std::vector<std::shared_ptr<LogSink>>;

  static void v(const char* tag, const QString& message);
  static void d(const char* tag, const QString& message, const Error& error = {});
  static void m(const char* tag, const QString& message, const Error& error = {});
  static void w(const char* tag, const QString& message, const Error& error = {},
                const QString& stack = {});
  static void e(const char* tag, const QString& message, const Error& error = {},
                const QString& stack = {});
  static void c(const char* tag, const QString& message, const Error& error = {},
                const QString& stack = {});

  static TsLogLevel level();  // `message` at first.
  static void setLevel(TsLogLevel level);
  static bool isOn(TsLogLevel wanted) { return wanted >= level(); }

  // Replaces the sinks and closes the previous ones. Without a sink, records are dropped.
  static void install(TsLogLevel level, Sinks sinks);
  static void addSink(std::shared_ptr<LogSink> sink);
  // Returns when every record is written. There is no sink afterwards.
  static void close();
};

}  // namespace ui
