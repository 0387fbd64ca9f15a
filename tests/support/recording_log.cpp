#include "tests/support/recording_log.h"

#include <cstdio>
#include <cstdlib>

namespace test {

void RecordingLog::LogA(LOGLEVEL level, const char* tag, const char* format, va_list values) {
  char* message;
  if (!LevelAdmits(level_, level) || vasprintf(&message, format, values) < 0) return;
  std::lock_guard lock(mutex_);
  text_.append(tag).append(" ").append(message).append("\n");
  free(message);
}

std::string RecordingLog::Text() const {
  std::lock_guard lock(mutex_);
  return text_;
}

}  // namespace test
