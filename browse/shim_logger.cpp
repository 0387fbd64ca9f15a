#include "browse/shim_logger.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "platform/log_level_name.h"
#include "platform/unique_fd.h"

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
  const platform::UniqueFd file(
      open(path_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
  if (!file) return;         // dprintf would lose 8 KiB of memory.
  fchmod(file.get(), 0600);  // Earlier versions have made it readable by all.
  dprintf(file.get(), "%s\n", line.c_str());
}

}  // namespace tsbr
