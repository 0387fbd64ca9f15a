#include "ui/wizard/drive_form_values.h"

#include <QStringList>

#include "ui/util/log_words.h"

namespace ui {
namespace {

constexpr char kMask[] = "***";

QString listed(const FormValues& values, bool masked) {
  QStringList entries;
  for (const auto& [key, value] : values)
    entries << key + ": " + (masked ? kMask : textFormOf(value));
  return "{" + entries.join(", ") + "}";
}

}  // namespace

QString MountOptions::toString() const {
  QString text = "MountOptions(mountType: " + mountType + ", mountPath: " + mountPath +
                 ", autoConnect: " + QString::number(autoConnect) +
                 ", backgroundUpload: " + boolText(backgroundUpload) +
                 ", onthefly: " + boolText(onthefly) + ", writable: " + boolText(writable);
  for (const MountSwitch& flag : kMountSwitches) {
    text += QString(", %1: %2").arg(flag.name, boolText(this->*flag.field));
  }
  return text + ")";
}

QString ProxySettings::toString() const {
  return "ProxySettings(type: " + type + ", host: " + host + ", port: " + QString::number(port) +
         ", user: " + user + ", password: " + kMask + ")";
}

QString DriveFormValues::toString() const {
  return "DriveFormValues(name: " + name + ", colorName: " + colorName +
         ", type: " + type.value_or("null") + ", remoteRoot: " + remoteRoot +
         ", remotePath: " + remotePath + ", localItem: " + boolText(localItem) +
         ", saveAuth: " + boolText(saveAuth) +
         ", useTeamAdminCredentials: " + boolText(useTeamAdminCredentials) +
         ", mount: " + mount.toString() + ", proxy: " + proxy.toString() +
         ", auth: " + listed(auth, true) + ", options: " + listed(options, false) + ")";
}

}  // namespace ui
