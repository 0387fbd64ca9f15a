#include "standins/server/data/team_records.h"

#include "common/json_of.h"

namespace server {
namespace {

// All other fields of the sign-in forms are credentials.
constexpr const char* kHarmlessValues[] = {
    "url", "ssl", "active", "anonymous", "saveuserpassword", "savepassphrase"};

JsonObject ObjectAt(const JsonObject& record, const char* path) {
  const auto found = record.Find(path);
  return found && found->IsObject() ? found->Copy() : JsonOf({});
}

// Gives `to` the member as `from` has it, or none.
void TakeMember(JsonObject& to, const JsonObject& from, const char* name) {
  to.Remove(name);
  if (const auto value = from.Find(name)) to.Insert(name, *value);
}

// "ftp://me:secret@host/a" gives "ftp://host/a".
std::string WithoutUserInfo(std::string url) {
  const size_t scheme_end = url.find("://");
  const size_t start = scheme_end == url.npos ? 0 : scheme_end + 3;
  const size_t at = url.rfind('@', url.find('/', start));
  return at == url.npos || at < start ? url : url.erase(start, at + 1 - start);
}

void RemoveCredentials(JsonObject& record) {
  const JsonObject all = ObjectAt(record, "connect_info/values");
  JsonObject kept = JsonOf({});
  for (const char* name : kHarmlessValues) TakeMember(kept, all, name);
  if (const std::string url = kept.TextAt("url/value"); !url.empty()) {
    kept["url"].Insert("value", WithoutUserInfo(url));
  }
  record.Insert("connect_info", JsonOf({{"values", kept}}));
  record.Insert("user_info", "");
}

}  // namespace

void RemoveDetours(const JsonObject& maintainers, JsonObject& record) {
  for (const auto& [path, name] :
       {std::pair{"connect_info/values", "ssl_no_verify"}, {"option_info/values", "proxy"}}) {
    const JsonObject his = ObjectAt(maintainers, path);
    auto values = record.Find(path);
    const auto value = values && values->IsObject() ? values->Find(name) : std::nullopt;
    if (value && value->ToText() == his[name].ToText()) values->Remove(name);
  }
}

JsonObject SnapshotForMembers(const JsonObject& record) {
  JsonObject snapshot = record.Copy();
  const bool shared = record.BoolAt("team_drive_preserve_connection_info");
  if (!shared) RemoveCredentials(snapshot);
  RemoveDetours(record, snapshot);
  snapshot.Insert("protocol_info", JsonOf({}));
  snapshot.Insert("team_drive_modified", false);
  snapshot.Insert("team_drive_modified_by_member", shared);
  return snapshot;
}

JsonObject MemberCopy(const JsonObject& record, const JsonObject& snapshot) {
  JsonObject copy = record.Copy(), mount = ObjectAt(record, "mount_info");
  for (const char* name : {"type", "color"}) TakeMember(copy, snapshot, name);
  const JsonObject published = ObjectAt(snapshot, "mount_info");
  for (const char* name : {"name", "remote_root", "remote_path"}) {
    TakeMember(mount, published, name);
  }
  copy.Insert("mount_info", mount);
  return copy;
}

}  // namespace server
