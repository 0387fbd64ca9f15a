#pragma once

#include <megaapi.h>

#include "platform/logger.h"

namespace MEGANZ {

// Writes the SDK's log lines to this module's logger, if one is bound. Called on the SDK's threads.
class TSMegaLogger final : public mega::MegaLogger {
 public:
  static int toMegaLogLevel(LOGLEVEL level);
  static LOGLEVEL toTSLogLevel(int level);

  void log(const char* time, int loglevel, const char* source, const char* message) override;
};

}  // namespace MEGANZ
