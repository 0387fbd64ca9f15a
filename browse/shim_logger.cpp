#include "browse/shim_logger.h"

#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "platform/log_level_name.h"

namespace tsbr {
namespace {

std::string Timestamp() {
  const time_t now = time(nullptr);
  tm local = {};
  localtime_r(&now, &local);
  char text[32];
  return {text, strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &local)};
}

}  // namespace

ShimLogger& ShimLogger::Instance() {
  static auto* const logger = new ShimLogger;
  return *logger;
}

void ShimLogger::Configure(const std::string& path, bool verbose) {
  const std::lock_guard lock(mutex_);
  if (!path.empty()) path_ = path;
  level_ = verbose ? LOGLEVEL::VERBOSE : LOGLEVEL::ERROR;
}

void ShimLogger::Note(const std::string& text) { Append(Timestamp() + " [TSBROWSE] " + text); }

void ShimLogger::LogA(LOGLEVEL level, const char* tag, const char* format, va_list values) {
  const bool chatter = level == LOGLEVEL::DEBUG || level == LOGLEVEL::VERBOSE;
  if (chatter && GetLevel() != LOGLEVEL::VERBOSE) return;
  std::string line = Timestamp() + " [" + LogLevelName(level) + "] ";
  if (tag) line.append(tag).append(" ");
  if (char* message = nullptr; format && vasprintf(&message, format, values) >= 0) {
    line += message;
    free(message);
  }
  Append(line);
}

// Opened for each line, so that the user may delete the file at any time.
void ShimLogger::Append(const std::string& line) {
  const std::lock_guard lock(mutex_);
  FILE* file = path_.empty() ? nullptr : fopen(path_.c_str(), "abe");
  if (!file) return;
  fprintf(file, "%s\n", line.c_str());
  fclose(file);
}

}  // namespace tsbr
