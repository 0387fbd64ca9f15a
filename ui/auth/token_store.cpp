#include "ui/auth/token_store.h"

#include "ui/log/ts_log.h"
#include "ui/prefs/secret_text.h"
#include "ui/prefs/ui_prefs.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

constexpr char kPassphrase[] = "token_store";
constexpr char kTokenKey[] = "orvel.auth.token";
constexpr char kSignedOutKey[] = "orvel.auth.signed.out";
constexpr char kLastEmailKey[] = "orvel.last.login.email";
constexpr char kPrefillKey[] = "orvel.login.email.prefill";

std::optional<QString> read(const QString& key) {
  return decodeTokenStoreValue(key, readUiPref(key));
}

void write(const QString& key, const QString& text) {
  QString stored;  // Empty when it can't be enciphered: the old value must go, and a marker count.
  try {
    stored = encodeTokenStoreValue(text);
  } catch (const std::exception& error) {
    TsLog::w("auth", "값을 암호화하지 못했다 (" + key + ")", error);
  }
  writeUiPref(key, stored);
}

}  // namespace

QString encodeTokenStoreValue(const QString& text) { return encodeSecretText(text, kPassphrase); }

std::optional<QString> decodeTokenStoreValue(const QString& key,
                                             const std::optional<QString>& stored) {
  if (!stored || stored->isEmpty()) return stored;
  try {
    return decodeSecretText(*stored, kPassphrase);
  } catch (...) {
    TsLog::w("auth", QString("저장된 값을 읽지 못했다 (%1, %2) — 없는 것으로 본다")
                         .arg(key, errorTypeName(std::current_exception())));
    return std::nullopt;
  }
}

std::optional<QString> TokenStore::readToken() const {
  const std::optional<QString> token = memory_token_ ? memory_token_ : read(kTokenKey);
  return token && !token->isEmpty() ? token : std::nullopt;
}

void TokenStore::writeToken(const QString& token, bool persist) {
  if (persist) {
    write(kTokenKey, token);
    writeUiPref(kSignedOutKey, std::nullopt);
  } else {
    writeUiPref(kTokenKey, std::nullopt);
    write(kSignedOutKey, "1");
  }
  // On a full disk, a sign-in that was to be kept lasts at least for this run.
  memory_token_ = read(kTokenKey) == token ? std::nullopt : std::optional(token);
}

void TokenStore::clear(bool userInitiated) {
  memory_token_.reset();
  if (!readUiPref(kPrefillKey) && !readLastEmail().value_or("").isEmpty()) {
    writeUiPref(kPrefillKey, readUiPref(kLastEmailKey));
  }
  writeUiPref(kTokenKey, std::nullopt);
  writeUiPref(kLastEmailKey, std::nullopt);
  if (userInitiated) write(kSignedOutKey, "1");
}

bool TokenStore::wasSignedOut() const { return readUiPref(kSignedOutKey).has_value(); }

std::optional<QString> TokenStore::readLastEmail() const { return read(kLastEmailKey); }

void TokenStore::writeLastEmail(const QString& email) { write(kLastEmailKey, email); }

std::optional<QString> TokenStore::readLoginEmail() const { return read(kPrefillKey); }

void TokenStore::writeLoginEmail(const QString& email) { write(kPrefillKey, email); }

}  // namespace ui
