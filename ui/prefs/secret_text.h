// Texts as they lie in the preferences when they are secret (common/ts_crypto.h).
#pragma once

#include <QString>
#include <optional>
#include <string>

namespace ui {

// `passphrase_name` is a key of keys.ini. Both throw TsCryptoException, also when that can't be
// had.
QString encodeSecretText(const QString& text, const char* passphrase_name);
QString decodeSecretText(const QString& stored, const char* passphrase_name);

// Nothing for malformed UTF-8, which is what a wrong passphrase gives.
std::optional<QString> strictUtf8(const std::string& bytes);

}  // namespace ui
