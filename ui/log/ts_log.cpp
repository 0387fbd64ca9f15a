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
Attached& theSinks() {
  static auto* const attached = new Attached;
  return *attached;
}

TsLog::Sinks currentSinks() {
  const std::lock_guard lock(theSinks().mutex);
  return theSinks().sinks;
}

// A sink that fails must cost neither the caller nor the other sinks anything.
template <class Call>
void forEach(const TsLog::Sinks& sinks, const Call& call) {
  for (const auto& sink : sinks) {
    try {
      call(*sink);
    } catch (...) {
    }
  }
}

void log(TsLogLevel level, const char* tag, const QString& message, const TsLog::Error& error,
         const QString& stack) {
  if (!TsLog::isOn(level)) return;
  const TsLog::Sinks sinks = currentSinks();
  if (sinks.empty()) return;
  LogRecord record{std::chrono::system_clock::now(), level, tag, redactSensitive(message)};
  if (error.text) record.error = redactSensitive(*error.text);
  record.stackTrace = stack;
  forEach(sinks, [&](LogSink& sink) { sink.write(record); });
}

}  // namespace

TsLog::Error::Error(const std::exception_ptr& error) {
  if (error) text = errorText(error);
}

void TsLog::v(const char* tag, const QString& message) {
  log(TsLogLevel::verbose, tag, message, {}, {});
}

void TsLog::d(const char* tag, const QString& message, const Error& error) {
  log(TsLogLevel::debug, tag, message, error, {});
}

void TsLog::m(const char* tag, const QString& message, const Error& error) {
  log(TsLogLevel::message, tag, message, error, {});
}

void TsLog::w(const char* tag, const QString& message, const Error& error, const QString& stack) {
  log(TsLogLevel::warning, tag, message, error, stack);
}

void TsLog::e(const char* tag, const QString& message, const Error& error, const QString& stack) {
  log(TsLogLevel::error, tag, message, error, stack);
}

void TsLog::c(const char* tag, const QString& message, const Error& error, const QString& stack) {
  log(TsLogLevel::critical, tag, message, error, stack);
}

TsLogLevel TsLog::level() { return g_level.load(std::memory_order_relaxed); }

void TsLog::setLevel(TsLogLevel level) { g_level = level; }

void TsLog::install(TsLogLevel level, Sinks sinks) {
  setLevel(level);
  {
    const std::lock_guard lock(theSinks().mutex);
    std::swap(theSinks().sinks, sinks);
  }
  forEach(sinks, [](LogSink& previous) { previous.close(); });
}

void TsLog::addSink(std::shared_ptr<LogSink> sink) {
  const std::lock_guard lock(theSinks().mutex);
  theSinks().sinks.push_back(std::move(sink));
}

void TsLog::close() { install(level(), {}); }

}  // namespace ui
