#include "common/log.h"

#include <atomic>
#include <cerrno>
#include <mutex>
#include <shared_mutex>

namespace {

// Shared while a thread is inside the logger, so that unbinding can wait for it to leave.
std::shared_mutex g_logger_lock;
std::atomic<ILog*> g_logger = nullptr;

void Write(ILog* log, LOGLEVEL level, const char* tag, const char* format, va_list values) {
  const int error = errno;  // Callers log a failure and then go on to report it.
  if (log) log->LogA(level, tag, format, values);
  errno = error;
}

}  // namespace

bool BindModuleLogger(ILog* log) {
  if (!log) return false;
  std::lock_guard lock(g_logger_lock);
  g_logger = log;
  return true;
}

void UnbindModuleLogger() {
  std::lock_guard lock(g_logger_lock);
  g_logger = nullptr;
}

ILog* ModuleLogger() { return g_logger; }

bool LogEnabled(LOGLEVEL level) {
  if (!g_logger) return false;
  std::shared_lock lock(g_logger_lock);
  ILog* log = g_logger;
  return log && LevelAdmits(log->GetLevel(), level);
}

void LogLine(LOGLEVEL level, const char* tag, const char* format, ...) {
  std::shared_lock lock(g_logger_lock);
  va_list values;
  va_start(values, format);
  Write(g_logger, level, tag, format, values);
  va_end(values);
}

void __LOGM__A(ILog* log, const char* tag, LOGLEVEL level, const char* format, ...) {
  va_list values;
  va_start(values, format);
  Write(log, level, tag, format, values);
  va_end(values);
}
