#include "connectors/mega/log_bridge.h"

#include <algorithm>

#include "common/log.h"
#include "common/text.h"

namespace MEGANZ {
namespace {

// The index is the SDK's level.
constexpr LOGLEVEL kLevels[] = {LOGLEVEL::CRITICAL, LOGLEVEL::ERROR, LOGLEVEL::WARNING,
                                LOGLEVEL::MESSAGE,  LOGLEVEL::DEBUG, LOGLEVEL::VERBOSE};

}  // namespace

int TSMegaLogger::toMegaLogLevel(LOGLEVEL level) {
  const auto found = std::ranges::find(kLevels, level);
  return found == std::end(kLevels) ? toMegaLogLevel(LOGLEVEL::ERROR)
                                    : static_cast<int>(found - kLevels);
}

LOGLEVEL TSMegaLogger::toTSLogLevel(int level) {
  if (level < 0 || level >= std::ssize(kLevels)) return LOGLEVEL::ERROR;
  return kLevels[level] == LOGLEVEL::VERBOSE ? LOGLEVEL::DEBUG : kLevels[level];
}

void TSMegaLogger::log(const char* /*time*/, int loglevel, const char* source,
                       const char* message) {
  LogLine(toTSLogLevel(loglevel), kLogProtocol, "%s : %s", OrEmpty(message), OrEmpty(source));
}

}  // namespace MEGANZ
