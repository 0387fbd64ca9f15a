// The signed-in account's token and the e-mail addresses that sign-in remembers, enciphered in the
// preferences. Nothing here fails: a value that can't be read counts as absent and stays where it
// is. Event loop only.
#pragma once

#include <QString>
#include <optional>

namespace ui {

// Throws TsCryptoException when there is no passphrase to be had.
QString encodeTokenStoreValue(const QString& text);
// `key` is only for the log.
std::optional<QString> decodeTokenStoreValue(const QString& key,
                                             const std::optional<QString>& stored);

class TokenStore {
 public:
  // What the agent knows as "owner". Never an empty text.
  std::optional<QString> readToken() const;
  // Without `persist` the token ends with the process, and the next start imports no other.
  void writeToken(const QString& token, bool persist = true);
  // The last e-mail goes too, but stays the form's suggestion unless that has one.
  void clear(bool userInitiated = false);
  bool wasSignedOut() const;

  // Of the account that is signed in.
  std::optional<QString> readLastEmail() const;
  void writeLastEmail(const QString& email);
  // What the sign-in form starts with.
  std::optional<QString> readLoginEmail() const;
  void writeLoginEmail(const QString& email);

 private:
  std::optional<QString> memory_token_;
};

}  // namespace ui
