#include "platform/locale.h"

#include <unicode/locid.h>

namespace platform {

std::string LikelyScript(const std::string& language, const std::string& region) {
  icu::Locale locale(language.c_str(), region.c_str());
  UErrorCode error = U_ZERO_ERROR;
  locale.addLikelySubtags(error);
  return U_SUCCESS(error) ? locale.getScript() : "";
}

}  // namespace platform
