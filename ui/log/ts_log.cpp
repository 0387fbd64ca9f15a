#include "ui/log/ts_log.h"

#include <atomic>
#include <mutex>
#include <utility>

#include "ui/log/redactor.h"
#include "ui/state/task.h"

namespace ui {
namespace {

std::atomic<TsLogLevel> g_level = TsLogLevel::message;

struct Attached {
  std::mutex mutex;
  TsLog::Sinks sinks;
};

// Never destroyed: workers may log while the process ends.
Attached& TheSinks() {
  static auto* const attached = new Attached;
  return *attached;
}

TsLog::Sinks CurrentSinks() {
  const std::lock_guard lock(TheSinks().mutex);
  return TheSinks().sinks;
}

// A sink that fails must cost neither the caller nor the other sinks anything.
template <class Call>
void ForEach(const TsLog::Sinks& sinks, const Call& call) {
  for (const auto& sink : sinks) {
    try {
      call(*sink);
    } catch (...) {
    }
  }
}

void Log(TsLogLevel level, const char* tag, const QString& message, const TsLog::Error& error,
         const QString& stack) {
  if (!TsLog::isOn(level)) return;
  const TsLog::Sinks sinks = CurrentSinks();
  if (sinks.empty()) return;
  LogRecord record{std::chrono::system_clock::now(), level, tag, redactSensitive(message)};
  if (error.text) record.error = redactSensitive(*error.text);
  record.stackTrace = stack;
  ForEach(sinks, [&](LogSink& sink) { sink.write(record); });
}

}  // namespace

TsLog::Error::Error(const std::exception_ptr& error) {
  if (error) text = ErrorText(error);
}

void TsLog::v(const char* tag, const QString& message) {
  Log(TsLogLevel::verbose, tag, message, {}, {});
}

void TsLog::d(const char* tag, const QString& message, const Error& error) {
  Log(TsLogLevel::debug, tag, message, error, {});
}

void TsLog::m(const char* tag, const QString& message, const Error& error) {
  Log(TsLogLevel::message, tag, message, error, {});
}

void TsLog::w(const char* tag, const QString& message, const Error& error, const QString& stack) {
  Log(TsLogLevel::warning, tag, message, error, stack);
}

void TsLog::e(const char* tag, const QString& message, const Error& error, const QString& stack) {
  Log(TsLogLevel::error, tag, message, error, stack);
}

void TsLog::c(const char* tag, const QString& message, const Error& error, const QString& stack) {
  Log(TsLogLevel::critical, tag, message, error, stack);
}

TsLogLevel TsLog::level() { return g_level.load(std::memory_order_relaxed); }

void TsLog::setLevel(TsLogLevel level) { g_level = level; }

void TsLog::install(TsLogLevel level, Sinks sinks) {
  setLevel(level);
  {
    const std::lock_guard lock(TheSinks().mutex);
    std::swap(TheSinks().sinks, sinks);
  }
  ForEach(sinks, [](LogSink& previous) { previous.close(); });
}

void TsLog::addSink(std::shared_ptr<LogSink> sink) {
  const std::lock_guard lock(TheSinks().mutex);
  TheSinks().sinks.push_back(std::move(sink));
}

void TsLog::close() { install(level(), {}); }

}  // namespace ui
