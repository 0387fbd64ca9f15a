// The logger of this module. Each program and each shared library has its own, bound by its host.
//
//   TS_LOG(ERROR, kLogCache, "%s: cannot open %s", __func__, path.c_str());
//
// The line ends with " [file:line]". The values are not evaluated when it would not be written.
#pragma once

#include "platform/logger.h"

inline constexpr char kLogFileSystem[] = "[FILESYSTEM]";
inline constexpr char kLogDatabase[] = "[DATABASE  ]";
inline constexpr char kLogCache[] = "[CACHE     ]";
inline constexpr char kLogService[] = "[SERVICE   ]";
inline constexpr char kLogProtocol[] = "[PROTOCOL  ]";
inline constexpr char kLogNetwork[] = "[NETWORK   ]";
inline constexpr char kLogLauncher[] = "[LAUNCHER  ]";

#define TS_LOG(level, tag, format, ...) \
  TS_LOG_AT(LOGLEVEL::level, tag, format __VA_OPT__(, ) __VA_ARGS__)

// The same for a level that is computed.
#define TS_LOG_AT(level, tag, format, ...)                                                        \
  do {                                                                                            \
    if (LogEnabled(level))                                                                        \
      LogLine(level, tag, format " [%s:%d]" __VA_OPT__(, ) __VA_ARGS__, __FILE_NAME__, __LINE__); \
  } while (false)

// What the exported BindLogger and UnbindLogger of each library do. A null logger changes nothing
// and gives false. The logger stays the binder's; once unbound, no thread is inside it.
bool BindModuleLogger(ILog* log);
void UnbindModuleLogger();

// The bound logger, or null: for a host that hands its own on to a library.
ILog* ModuleLogger();

bool LogEnabled(LOGLEVEL level);
[[gnu::format(printf, 3, 4)]] void LogLine(LOGLEVEL level, const char* tag, const char* format,
                                           ...);

// Writes one line to the given logger; nothing when that is null.
[[gnu::format(printf, 4, 5)]] void __LOGM__A(ILog* log, const char* tag, LOGLEVEL level,
                                             const char* format, ...);
