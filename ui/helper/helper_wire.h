// What the interface and the tray helper agree on. Each serves one socket; a connection carries one
// request, and only "get_status_ts" is answered. A frame is the body's length in bytes (4 bytes,
// big-endian) and the body, a JSON object with a text "op", as big-endian UTF-16.
#pragma once

#include <QStringList>
#include <stdexcept>
#include <string>
#include <string_view>

#include "common/json_object.h"

namespace ui {

std::string buildHelperSocketName(const std::string& user, bool tray = false);
std::string helperUiSocketName();
std::string helperTraySocketName();

// The helper's preferences, in the interface's domain: numbers of QLocale.
inline constexpr char kHelperLanguageKey[] = "settings.locale";
inline constexpr char kHelperCountryKey[] = "settings.country";
// Where the helper reads its translations; empty without a home folder.
QString helperTranslationsDir();

// The values of "user_status".
enum class UserStatus { signedOut = 0, signingIn = 1, signedIn = 2 };

std::string encodeHelperFrame(const JsonObject& message);

class HelperFrameError : public std::runtime_error {
 public:
  explicit HelperFrameError(const std::string& message)
      : std::runtime_error("HelperFrameError: " + message) {}
};

// One for each connection.
class HelperFrameDecoder {
 public:
  // The bodies of the frames that these bytes complete. After a HelperFrameError it is of no use.
  QStringList add(std::string_view bytes);

 private:
  std::string held_;
};

}  // namespace ui
