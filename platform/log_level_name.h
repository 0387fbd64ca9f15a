#pragma once

#include "platform/logger.h"

// As it stands in a log line and in the settings.
constexpr const char* LogLevelName(LOGLEVEL level) {
  switch (level) {
    case LOGLEVEL::DEBUG:
      return "DEBUG";
    case LOGLEVEL::MESSAGE:
      return "MESSAGE";
    case LOGLEVEL::WARNING:
      return "WARNING";
    case LOGLEVEL::ERROR:
      return "ERROR";
    case LOGLEVEL::CRITICAL:
      return "CRITICAL";
    case LOGLEVEL::VERBOSE:
      return "VERBOSE";
  }
  return "LOG";
}
