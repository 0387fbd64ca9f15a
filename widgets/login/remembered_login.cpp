#include "widgets/login/remembered_login.h"

#include <QDir>
#include <QFileInfo>
#include <QSettings>

#include "agent/tscore/tscore.h"
#include "common/log.h"
#include "common/text.h"
#include "widgets/log_tag.h"

namespace {

constexpr char kEmailKey[] = "login/data";
constexpr char kKeepKey[] = "login/keep";
constexpr char kSessionKey[] = "login";

// Qt would make the file readable for all; it keeps the mode of one that exists.
bool MakePrivate(const QString& path) {
  QFile file(path);
  return QFileInfo(path).dir().mkpath(".") && file.open(QFile::Append) &&
         file.setPermissions(QFile::ReadOwner | QFile::WriteOwner);
}

void Store(const QVariantMap& values) {
  QSettings settings;
  const bool is_private = MakePrivate(settings.fileName());
  if (is_private) {
    for (const QString& key : values.keys()) settings.setValue(key, values[key]);
    settings.sync();
  }
  if (!is_private || settings.status() != QSettings::NoError)
    TS_LOG(WARNING, kLogWidgets, "Cannot store the sign-in in %s", qPrintable(settings.fileName()));
}

}  // namespace

RememberedLogin ReadRememberedLogin() {
  const QSettings settings;
  RememberedLogin login;
  if (settings.contains(kEmailKey)) {
    const std::string email =
        TSCore::Decrypt(settings.value(kEmailKey).toString().toStdString(), EMAIL_KEY_TEXT);
    login.email = is_email_valid(email) ? email : "";
  }
  if (settings.contains(kKeepKey)) login.keep = settings.value(kKeepKey).toBool();
  return login;
}

void RememberAttempt(const std::string& email, bool keep) {
  Store({{kEmailKey, TSCore::Crypt(email, EMAIL_KEY_TEXT).c_str()}, {kKeepKey, keep}});
}

void RememberSession(const std::string& encoded_token) {
  Store({{kSessionKey, encoded_token.c_str()}});
}
