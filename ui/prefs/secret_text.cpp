#include "ui/prefs/secret_text.h"

#include "common/passphrase.h"
#include "common/ts_crypto.h"

namespace ui {
namespace {

std::string readPassphrase(const char* name) {
  const std::optional<std::string> passphrase = GetPassphrase(name);
  if (!passphrase) throw TsCryptoException("keys.ini 를 읽거나 쓰지 못했습니다.");
  return *passphrase;
}

}  // namespace

QString encodeSecretText(const QString& text, const char* passphrase_name) {
  return QString::fromStdString(tsEncode(text.toStdString(), readPassphrase(passphrase_name)));
}

QString decodeSecretText(const QString& stored, const char* passphrase_name) {
  const auto text = strictUtf8(tsDecode(stored.toStdString(), readPassphrase(passphrase_name)));
  if (!text) throw TsCryptoException("복호한 결과가 UTF-8 이 아닙니다.");
  return *text;
}

std::optional<QString> strictUtf8(const std::string& bytes) {
  const QString text = QString::fromStdString(bytes);
  return text.toStdString() == bytes ? std::optional(text) : std::nullopt;
}

}  // namespace ui
