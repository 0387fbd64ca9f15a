// The log lines of FileSystem's path operations, which all begin alike.
#pragma once

#include <string>

#include "common/aerror.h"
#include "common/log.h"

// "<operation>: [<mount point>:<process>]" and the rest. For members of FileSystem.
#define LOG_OPERATION(level, operation, process, format, ...)                             \
  TS_LOG_AT(level, kLogFileSystem, "%s: [%s:%s]" format, operation, mount_point_.c_str(), \
            std::string(process).c_str() __VA_OPT__(, ) __VA_ARGS__)

inline LOGLEVEL LevelOfResult(AERROR result) {
  return result == AERROR::SUCCESS ? LOGLEVEL::DEBUG : LOGLEVEL::ERROR;
}
