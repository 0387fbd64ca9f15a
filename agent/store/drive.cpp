#include "agent/store/drive.h"

#include <algorithm>
#include <map>
#include <random>

#include "common/json_of.h"
#include "common/path.h"
#include "common/text.h"
#include "platform/unicode.h"

namespace agent {
namespace {

constexpr const char* kTokenNames[] = {"access_token", "refresh_token"};
constexpr const char* kAgentsMembers[] = {"drive_guid",   "drive_id",     "user_token",
                                          "device_id",    "item_type",    "session_key",
                                          "drive_unlock", "tfls_support", "api_server_url"};
// The account's name of a drive that goes by another one here.
constexpr char kAccountName[] = "account_name";
// The sign-in values that prove who the user is, in all connectors' forms. One that is missing here
// costs a mount anew when it changes. A form has one of the passwords.
constexpr const char* kPasswords[] = {"password", "api_key", "application_key", "access_key"};
constexpr const char* kKeyValues[] = {"key_file", "passphrase"};
// Of B2's key, which has a new one with each new secret.
constexpr char kKeyId[] = "account_id";
// Days of hourly renewals.
constexpr size_t kMostReplacedTokens = 256;

bool IsSecret(const std::string& value) {
  return std::ranges::count(kPasswords, value) > 0 || std::ranges::count(kKeyValues, value) > 0 ||
         value == kKeyId;
}

std::string NameAtAccount(const JsonObject& record) {
  return record.TextAt("mount_info/account_name", record.TextAt("mount_info/name"));
}

// What decides where files land, each under a name of its own.
std::map<std::string, std::string> StorageOf(const JsonObject& record) {
  std::map<std::string, std::string> storage{{"type", record.TextAt("type")}};
  // Where the folders are counted from, for a connector that lets the user choose.
  storage["start"] = record.TextAt("option_info/values/mount_point/value");
  for (const char* folder : {"mount_info/remote_root", "mount_info/remote_path"}) {
    const std::string path = record.TextAt(folder);
    storage[folder] = path == "/" ? path : "/" + remove_head_slashes(path);
  }
  const JsonObject values = record.Find("connect_info/values").value_or(JsonObject());
  if (!values.IsObject()) return storage;
  for (const std::string& name : values.GetKeys()) {
    const auto value = values[name].Find("value");
    if (value && value->IsText() && !IsSecret(name)) {
      storage["sign-in " + name] = std::string(*value);
    }
  }
  return storage;
}

}  // namespace

void Drive::SetRecord(const JsonObject& newer) {
  const JsonObject before = TokensOf(record), after = TokensOf(newer);
  for (const char* name : kTokenNames) {
    const std::string token = before.TextAt(name);
    if (!token.empty() && token != after.TextAt(name)) replaced_tokens.push_back(token);
    std::erase(replaced_tokens, after.TextAt(name));
  }
  while (replaced_tokens.size() > kMostReplacedTokens) replaced_tokens.pop_front();
  record = newer;
}

bool Drive::KeepNewerTokens(JsonObject& copy) const {
  const JsonObject present = TokensOf(record), offered = TokensOf(copy);
  bool changed = false;
  for (const std::string& name : present.GetKeys()) {
    if (std::ranges::count(replaced_tokens, offered.TextAt(name.c_str())) == 0) continue;
    ObjectIn(copy, "protocol_info").Insert(name.c_str(), present[name]);
    changed = true;
  }
  return changed;
}

Drive* FindDrive(Drives& drives, const std::string& id) {
  const auto found = std::ranges::find(drives, id, &Drive::id);
  return found == drives.end() ? nullptr : &*found;
}

Drive* FindDriveByGuid(Drives& drives, const std::string& guid) {
  const auto found = std::ranges::find(drives, guid, &Drive::guid);
  return found == drives.end() ? nullptr : &*found;
}

bool IsNameTaken(const Drives& drives, const std::string& name, const std::string& guid) {
  // A path means the same volume in any form of its accents.
  const std::string wanted = unicodeNFC(name);
  return std::ranges::any_of(drives, [&](const Drive& other) {
    return other.guid != guid && !other.withdrawn && unicodeNFC(other.Name()) == wanted;
  });
}

void GiveNameUp(Drive& drive, const JsonObject& served) {
  if (NameAtAccount(drive.record) == served.TextAt("mount_info/name")) return;
  drive.record = drive.record.Copy();
  ObjectIn(drive.record, "mount_info").Insert("name", "");
}

void GiveFreeName(const Drives& drives, const Drive& drive, JsonObject& record) {
  const std::string wanted = record.TextAt("mount_info/name");
  if (wanted.empty()) return;
  std::string name = NameAtAccount(drive.record) == wanted ? drive.Name() : wanted;
  for (int number = 2; IsNameTaken(drives, name, drive.guid); ++number) {
    name = wanted + " (" + std::to_string(number) + ")";
  }
  JsonObject mount_info = record["mount_info"];
  mount_info.Insert("name", name);
  mount_info.Remove(kAccountName);
  if (name != wanted) mount_info.Insert(kAccountName, wanted);
}

void KeepAccountName(const Drive& before, JsonObject& record) {
  JsonObject mount_info = ObjectIn(record, "mount_info");
  mount_info.Remove(kAccountName);
  const std::string name = record.TextAt("mount_info/name");
  const std::string at_account = NameAtAccount(before.record);
  if (name == before.Name() && name != at_account) mount_info.Insert(kAccountName, at_account);
}

JsonObject RecordForAccount(const JsonObject& record) {
  JsonObject copy = record.Copy();
  ObjectIn(copy, "mount_info").Insert("name", NameAtAccount(record));
  copy["mount_info"].Remove(kAccountName);
  return copy;
}

std::string NewLocalDriveId() {
  // A letter first: the service takes leading digits for the number of a drive with locks.
  std::random_device random;
  return string_format("d%010u%010u_local", random(), random());
}

JsonObject StorableRecord(const JsonObject& info, const std::string& guid) {
  JsonObject record = info.Copy();
  JsonObject protocol_info = ObjectIn(record, "protocol_info");
  for (const char* name : kAgentsMembers) protocol_info.Remove(name);
  // Without one the service passes no renewed token on.
  if (protocol_info.TextAt("pid").empty()) protocol_info.Insert("pid", guid);
  return record;
}

JsonObject TokensOf(const JsonObject& record) {
  JsonObject tokens = JsonOf({});
  for (const char* name : kTokenNames) {
    // The sign-in's own serve until the connector has stored others.
    for (const std::string place : {"connect_info/results/", "protocol_info/"}) {
      const std::string token = record.TextAt((place + name).c_str());
      if (!token.empty()) tokens.Insert(name, token);
    }
  }
  return tokens;
}

JsonObject SignInOf(const JsonObject& record) {
  JsonObject sign_in = TokensOf(record);
  const auto typed = [&](const std::string& value) {
    return record.TextAt(("connect_info/values/" + value + "/value").c_str());
  };
  const auto take = [&](const std::string& value, const char* name) {
    if (const std::string text = typed(value); !text.empty()) sign_in.Insert(name, text);
  };
  for (const char* password : kPasswords) take(password, "password");
  if (const std::string id = typed(kKeyId); !id.empty() && sign_in.Find("password")) {
    sign_in.Insert("password", id + ':' + sign_in.TextAt("password"));
  }
  for (const char* value : kKeyValues) take(value, value);
  // A key goes before a password, and a mount that has had one keeps it until it is told otherwise.
  if (sign_in.Find("password") && !sign_in.Find("key_file")) {
    for (const char* value : kKeyValues) sign_in.Insert(value, "");
  }
  return sign_in;
}

JsonObject TakeOneTimeValues(JsonObject& record) {
  JsonObject taken = JsonOf({});
  auto values = record.Find("connect_info/values");
  if (!values || !values->IsObject()) return taken;
  for (const std::string& name : values->GetKeys()) {
    if (!(*values)[name].BoolAt("will_delete")) continue;
    taken.Insert(name.c_str(), (*values)[name]);
    values->Remove(name.c_str());
  }
  return taken;
}

void PutOneTimeValues(JsonObject& record, const JsonObject& values) {
  for (const std::string& name : values.GetKeys()) {
    JsonObject connect_info = ObjectIn(record, "connect_info");
    ObjectIn(connect_info, "values").Insert(name.c_str(), values[name]);
  }
}

// After a sign-in in the browser no value of the form tells it. A connector whose service has ids
// for its accounts stores the id, and then a name may be another's, or a new one.
bool NamesOtherAccount(const JsonObject& record, const JsonObject& newer) {
  if (!record.Find("connect_info/results") || !newer.Find("connect_info/results")) return false;
  for (const char* account : {"protocol_info/account_id", "user_info"}) {
    const std::string before = record.TextAt(account), after = newer.TextAt(account);
    if (!before.empty() && !after.empty()) return !EqualsIgnoreCase(before, after);
  }
  return false;
}

bool NamesOtherStorage(const JsonObject& record, const JsonObject& newer) {
  if (NamesOtherAccount(record, newer)) return true;
  const auto before = StorageOf(record), after = StorageOf(newer);
  return std::ranges::any_of(before, [&](const auto& known) {
    const auto named = after.find(known.first);
    return named != after.end() && !known.second.empty() && !named->second.empty() &&
           named->second != known.second;
  });
}

bool IsTeamDrive(const JsonObject& record) { return record.TextAt("item_type") == "team"; }

bool NeedsTypedPassword(const JsonObject& record) {
  const auto saved = record.Find("connect_info/values/saveuserpassword/value");
  return saved && saved->IsBool() && !static_cast<bool>(*saved);
}

bool LacksMembersSetUp(const JsonObject& record) {
  return IsTeamDrive(record) &&
         !EqualsIgnoreCase(record.TextAt("team_drive_modified_by_member"), "true");
}

JsonObject ObjectIn(JsonObject& parent, const char* name) {
  if (!parent[name].IsObject()) parent.Insert(name, JsonObject::GetEmptyObject());
  return parent[name];
}

}  // namespace agent
