#include "ui/wizard/drive_settings_builder.h"

#include <QStringList>

#include "common/json_of.h"
#include "ui/protocols/protocol_catalog.h"
#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

std::string rootFor(const QString& root, PtAuth auth) {
  if (auth == PtAuth::unknown) return root.toStdString();
  if (isOAuth(auth)) return root == "/" ? "" : root.toStdString();
  return root.isEmpty() ? "/" : root.toStdString();
}

JsonObject buildMountInfo(const DriveFormValues& values, PtAuth auth, bool team) {
  const MountOptions& mount = values.mount;
  JsonObject info = JsonOf({{"name", (team ? kTeamPrefix : "") + values.name.toStdString()},
                            {"mount_path", mount.mountPath.toStdString()},
                            {"mount_type", mount.mountType.toStdString()},
                            {"auto_connect", mount.autoConnect},
                            {"remote_root", rootFor(values.remoteRoot, auth)},
                            {"remote_path", rootFor(values.remotePath, auth)},
                            {"sync_upload", mount.backgroundUpload ? 0 : 1},
                            {"onthefly", mount.onthefly ? 1 : 0},
                            {"read_only", !mount.writable}});
  for (const MountSwitch& flag : kMountSwitches) info.Insert(flag.key, mount.*flag.field);
  return info;
}

FormValues withoutUnsaved(FormValues auth, const ProtocolForm& form) {
  if (valueAt(auth, "saveuserpassword") == FormValue(false)) {
    for (const QString& key : credentialKeys(form)) auth.erase(key);
  }
  if (valueAt(auth, "savepassphrase") == FormValue(false) && auth.contains("passphrase")) {
    auth["passphrase"] = QString();
  }
  return auth;
}

JsonObject signInNodes(const DriveRecordInputs& inputs) {
  const FormValues& typed = inputs.values.auth;
  if (!inputs.authForm) return protocolValueNodes(typed);
  const FormValues saved = withoutUnsaved(typed, *inputs.authForm);
  JsonObject nodes = protocolValueNodes(saved);
  const JsonObject all =
      inputs.isMounted ? protocolValueNodes(typed) : JsonObject::GetEmptyObject();
  for (const std::string& key : all.GetKeys()) {
    const QString name = QString::fromStdString(key);
    if (valueAt(saved, name) == valueAt(typed, name)) continue;
    JsonObject node = all[key];
    node.Insert("will_delete", true);
    nodes.Insert(key.c_str(), node);
  }
  return nodes;
}

JsonObject buildConnectInfo(const DriveRecordInputs& inputs) {
  const DriveFormValues& values = inputs.values;
  JsonObject info;
  if (!values.saveAuth) {
    info.Insert("save_auth", false);
  } else if (inputs.connectInfo) {
    info = *inputs.connectInfo;
  } else {
    info.Insert("values", signInNodes(inputs));
  }
  const QString type = values.type.value_or("");
  if (isRcloneBackend(type)) info.Insert("storage_type", type.toStdString());
  return info;
}

JsonObject proxyNode(const ProxySettings& proxy) {
  JsonObject value = JsonOf({{"type", proxy.storedType().toStdString()},
                             {"host", proxy.host.toStdString()},
                             {"port", proxy.port},
                             {"user", proxy.user.toStdString()},
                             {"password", proxy.password.toStdString()}});
  if (proxy.direct) value.Insert("direct", true);
  return JsonOf({{"id", "proxy"}, {"value", value}});
}

QString textAt(const JsonObject& object, const char* name, const QString& fallback = QString()) {
  const JsonObject value = memberOf(object, name);
  return value.IsText() ? displayTextOf(value) : fallback;
}

bool flagAt(const JsonObject& object, const char* name, bool fallback = false) {
  const QString text = displayTextOf(memberOf(object, name)).toLower();
  return text == "true" || (fallback && text != "false");
}

qint64 integerAt(const JsonObject& object, const char* name) {
  return wholeNumberOf(looseTextOf(object, name)).value_or(0);
}

MountOptions parseMountOptions(const JsonObject& info) {
  MountOptions mount;
  mount.mountType = textAt(info, "mount_type", mount.mountType);
  mount.mountPath = textAt(info, "mount_path", mount.mountPath);
  mount.autoConnect = integerAt(info, "auto_connect");
  mount.backgroundUpload = integerAt(info, "sync_upload") == 0;
  mount.onthefly = integerAt(info, "onthefly") != 0;
  mount.writable = !flagAt(info, "read_only");
  for (const MountSwitch& flag : kMountSwitches) mount.*flag.field = flagAt(info, flag.key);
  return mount;
}

}  // namespace

JsonObject buildDriveInfo(const DriveRecordInputs& inputs) {
  const DriveFormValues& values = inputs.values;
  const bool team = inputs.itemType == DriveItemType::team;
  JsonObject protocol_info = inputs.protocolInfo.Copy();
  if (!values.saveAuth) {
    for (const char* key : kTokenKeys) protocol_info.Remove(key);
  }
  JsonObject record = JsonOf({{"type", values.type.value_or("").toStdString()},
                              {"color", values.colorName.toStdString()},
                              {"item_type", team ? "team" : "personal"},
                              {"device_id", inputs.deviceId.toStdString()},
                              {"user_info", inputs.userInfo.value_or("").toStdString()},
                              {"mount_info", buildMountInfo(values, inputs.authType, team)},
                              {"connect_info", buildConnectInfo(inputs)},
                              {"option_info", buildOptionInfo(values.options, values.proxy)},
                              {"protocol_info", protocol_info}});
  record.Insert("team_drive_preserve_connection_info", values.useTeamAdminCredentials);
  if (team) {
    record.Insert("team_drive_modified", true);
    record.Insert("team_drive_modified_by_member", false);
  }
  return record;
}

DriveFormValues parseDriveInfo(const JsonObject& record) {
  const JsonObject mount = memberOf(record, "mount_info");
  const JsonObject connection = memberOf(record, "connect_info");
  const JsonObject proxy = record.Find("option_info/values/proxy/value").value_or(JsonObject());
  DriveFormValues values{
      .name = textAt(mount, "name"),
      .colorName = textAt(record, "color", "blue"),
      .type = textOf(record, "type"),
      .remoteRoot = textAt(mount, "remote_root"),
      .remotePath = textAt(mount, "remote_path"),
      .saveAuth = flagAt(connection, "save_auth", true),
      .useTeamAdminCredentials = flagAt(record, "team_drive_preserve_connection_info"),
      .mount = parseMountOptions(mount),
      .proxy = {textAt(proxy, "type"), textAt(proxy, "host"), integerAt(proxy, "port"),
                textAt(proxy, "user"), textAt(proxy, "password"), flagAt(proxy, "direct")},
      .auth = unwrapValueNodes(connection),
      .options = unwrapValueNodes(memberOf(record, "option_info"))};
  values.options.erase("proxy");
  const bool team = driveItemTypeFromWire(textAt(record, "item_type")) == DriveItemType::team;
  if (team && values.name.startsWith(kTeamPrefix)) values.name.remove(0, qstrlen(kTeamPrefix));
  return values;
}

JsonObject buildOptionInfo(const FormValues& options, const ProxySettings& proxy) {
  JsonObject nodes = protocolValueNodes(options);
  nodes.Insert("proxy", proxyNode(proxy));
  return JsonOf({{"values", nodes}});
}

JsonObject protocolValueNodes(const FormValues& values) {
  JsonObject nodes = JsonObject::GetEmptyObject();
  for (const auto& [key, value] : values) {
    JsonObject node = JsonOf({{"id", key.toStdString()}});
    if (const auto* offset = std::get_if<ServerTimeOffset>(&value)) {
      node.Insert("value_hours", std::to_string(offset->hours));
      node.Insert("value_mins", std::to_string(offset->minutes));
    } else {
      insertFormValue(node, "value", value);
    }
    nodes.Insert(qUtf8Printable(key), node);
  }
  return nodes;
}

FormValues unwrapValueNodes(const JsonObject& part) {
  FormValues values;
  const JsonObject nodes = memberOf(part, "values");
  if (!nodes.IsObject()) return values;
  for (const std::string& name : nodes.GetKeys()) {
    const QString key = QString::fromStdString(name);
    const JsonObject node = nodes[name];
    if (hasMember(node, "value")) {
      values[key] = formValueOf(node["value"]);
    } else if (hasMember(node, "value_hours") && hasMember(node, "value_mins")) {
      values[key] = ServerTimeOffset{static_cast<int>(integerAt(node, "value_hours")),
                                     static_cast<int>(integerAt(node, "value_mins"))};
    }
  }
  return values;
}

QStringList credentialKeys(const ProtocolForm& form) {
  QStringList keys;
  for (const ProtocolField& field : form.fields()) {
    if (field.isCredential()) keys << field.key;
  }
  return keys;
}

JsonObject credentialsFor(const ProtocolForm& form, const FormValues& values) {
  JsonObject credentials = JsonObject::GetEmptyObject();
  for (const QString& key : credentialKeys(form)) {
    const FormValue value = valueAt(values, key);
    if (value != FormValue())
      credentials.Insert(qUtf8Printable(key), textFormOf(value).toStdString());
  }
  return credentials;
}

bool localDiskNeedsRemotePath(const QString& type, const QString& remotePath) {
  return type == "localdisk" && remotePath.trimmed().size() < 2;
}

}  // namespace ui
