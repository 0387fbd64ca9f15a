// What the interface knows of the signed-in account. AuthController keeps it; all others read.
#pragma once

#include "ui/auth/token_store.h"
#include "ui/state/state_holder.h"

class JsonObject;

namespace ui {

struct AccountProfile {
  static AccountProfile fromUserInfo(const JsonObject& userInfo);
  QString toString() const;  // Without the address.
  bool operator==(const AccountProfile&) const = default;

  QString email;  // Empty when unknown.
};

struct AccountRole {
  static AccountRole fromUserInfo(const JsonObject& userInfo);
  QString toString() const;
  bool operator==(const AccountRole&) const = default;

  bool multiUser = false;   // The account belongs to a team.
  bool maintainer = false;  // And maintains it.
};

struct Account {
  // All but the token store goes back to its default.
  void forget();

  TokenStore tokens;
  Value<AccountRole> role;
  Value<AccountProfile> profile;
  Value<std::optional<QString>> lastEmail{tokens.readLastEmail()};
};

}  // namespace ui
