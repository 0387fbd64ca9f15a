// Log files: one for each logger name, rotated by size. Everything here is thread-safe.
// Secrets must be masked before they get here; common/log.h is the way in for ordinary code.
#pragma once

#include <cstdarg>

namespace log_levels {
enum LOGLEVEL : int { DEBUG = 1, MESSAGE = 2, WARNING = 4, ERROR = 8, CRITICAL = 16, VERBOSE = 17 };
}
using log_levels::LOGLEVEL;

struct ILog {
  virtual void SetLevel(LOGLEVEL level) = 0;
  virtual LOGLEVEL GetLevel() = 0;
  virtual void LogA(LOGLEVEL level, const char* tag, const char* format, va_list values) = 0;

 protected:
  ~ILog() = default;
};

// Whether a logger set to `set` writes a line of level `line`. VERBOSE has the highest number but
// is the most talkative setting, and its lines appear under no other.
constexpr bool LevelAdmits(LOGLEVEL set, LOGLEVEL line) {
  return set == LOGLEVEL::VERBOSE || (line != LOGLEVEL::VERBOSE && line >= set);
}

constexpr int kFileLogger = 2;  // The only kind of logger there is.

// Makes `folder` the place of the log files, creating it. 0, or an errno.
int InitLogger(const char* folder);

// The logger that writes "<name>.log" ("/" in the name becomes "_"), set to `level`. 0, or an
// errno. The object lives as long as the process, so a late line from another thread is harmless.
int GetLogger(int kind, const char* name, LOGLEVEL level, ILog** out);

// Closes that logger's file; it writes nothing until GetLogger asks for it again.
void ReleaseLogger(const char* name);

// How many files one logger keeps, the current one included.
void SetLogFileCountLimit(int count);
