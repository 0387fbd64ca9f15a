#include "ui/auth/account.h"

#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"

namespace ui {

AccountProfile AccountProfile::fromUserInfo(const JsonObject& userInfo) {
  return {textOrEmpty(userInfo, "email")};
}

QString AccountProfile::toString() const {
  return QString("AccountProfile(email: %1)").arg(email.isEmpty() ? "<empty>" : "<set>");
}

AccountRole AccountRole::fromUserInfo(const JsonObject& userInfo) {
  return {.multiUser = looseBoolOf(memberOf(userInfo, "license"), "multi_user"),
          .maintainer = looseBoolOf(userInfo, "is_team_maintainer")};
}

QString AccountRole::toString() const {
  return QString("AccountRole(multiUser: %1, maintainer: %2)")
      .arg(boolText(multiUser), boolText(maintainer));
}

void Account::forget() {
  lastEmail.set(std::nullopt);
  role.set({});
  profile.set({});
}

}  // namespace ui
