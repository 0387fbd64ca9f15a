// ts3cmd spool list --json | delete ID | requeue ID | extract ID FOLDER
//
// Looks after what an upload spool has set aside. The spool is the folder [SPOOL] FOLDER of the
// user's ts3cmd.ini; without that it is empty.
#include <fcntl.h>

#include <filesystem>
#include <iostream>
#include <set>

#include "common/path.h"
#include "common/places.h"
#include "filesystem/dormant/spool/entry.h"
#include "filesystem/dormant/spool/folder.h"
#include "platform/profile.h"
#include "platform/unique_fd.h"

namespace {

namespace fs = std::filesystem;
using tsspool::EntryFiles;

struct Item {
  const char* kind;
  std::string uuid;
  EntryFiles files;
};

std::vector<Item> SetAside(const std::string& spool) {
  std::vector<Item> items;
  if (spool.empty()) return items;
  for (const auto& [kind, folder] : {std::pair{"failed", tsspool::FailedDir(spool)},
                                     {"forgotten", tsspool::ForgottenDir(spool)}}) {
    if (!fs::exists(folder)) continue;
    std::set<std::string> uuids;
    for (const auto& entry : fs::directory_iterator(folder)) {
      const fs::path& file = entry.path();
      if (file.extension() == ".json" || file.extension() == ".bin") uuids.insert(file.stem());
    }
    for (const std::string& uuid : uuids) items.push_back({kind, uuid, {folder, uuid}});
  }
  return items;
}

JsonObject Describe(const Item& item) {
  const std::optional<JsonObject> record = tsspool::ReadRecord(item.files.sidecar);
  const long long size = tsspool::StatSize(item.files.payload);
  std::string note = record                           ? ""
                     : fs::exists(item.files.sidecar) ? "bad sidecar"
                                                      : "orphan payload";
  if (size < 0) note += note.empty() ? "missing payload" : ", missing payload";

  JsonObject described = record.value_or(JsonObject());
  described.Insert("kind", item.kind);
  described.Insert("uuid", item.uuid);
  described.Insert("payload", size >= 0);
  described.Insert("payload_size", std::max(size, 0LL));
  described.Insert("payload_size_ok", record && record->NumberAt("size") == size);
  described.Insert("note", note);
  return described;
}

void Delete(const std::vector<Item>& parts) {
  for (const Item& part : parts) {
    fs::remove(part.files.payload);
    fs::remove(part.files.sidecar);
  }
}

void Requeue(const std::string& spool, const std::vector<Item>& parts) {
  const Item& item = parts.front();
  const JsonObject described = Describe(item);
  if (parts.size() > 1 || described.TextAt("kind") != "failed" ||
      !described.BoolAt("payload_size_ok") || described.BoolAt("incomplete")) {
    throw std::runtime_error("only a whole file whose upload failed can be put back");
  }
  // Until its record has followed, the content stays where a listing finds it.
  const EntryFiles queued(spool, item.uuid);
  if (!fs::exists(queued.payload) || !fs::equivalent(item.files.payload, queued.payload)) {
    fs::create_hard_link(item.files.payload, queued.payload);
  }
  fs::rename(item.files.sidecar, queued.sidecar);
  fs::remove(item.files.payload);
}

// "a.txt", else "a (1).txt" and so on. The file exists afterwards, so nobody else takes the name.
fs::path ClaimName(const fs::path& folder, const fs::path& name) {
  for (int number = 0;; ++number) {
    const std::string mark = number ? " (" + std::to_string(number) + ")" : "";
    const fs::path target = folder / (name.stem().native() + mark + name.extension().native());
    if (platform::UniqueFd(open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600))) return target;
    if (errno != EEXIST) throw std::system_error(errno, std::generic_category());
  }
}

fs::path Extract(const std::vector<Item>& parts, const fs::path& folder) {
  std::string name = parts.front().uuid + ".bin", payload;
  for (const Item& part : parts) {
    const JsonObject described = Describe(part);
    if (const std::string own = get_file_name(described.TextAt("name")); IsPlainName(own))
      name = own;
    if (described.BoolAt("payload") && (payload.empty() || !described.BoolAt("incomplete"))) {
      payload = part.files.payload;
    }
  }
  if (payload.empty()) throw std::runtime_error("its content is gone");
  const fs::path target = ClaimName(folder, name);
  std::error_code error;
  fs::copy_file(payload, target, fs::copy_options::overwrite_existing, error);
  if (!error && tsspool::FsyncPath(target)) return target;
  fs::remove(target);
  throw std::runtime_error(error ? error.message() : "the copy did not reach the disk");
}

}  // namespace

int main(int argc, char** argv) {
  const std::string verb = argc > 3 && argv[1] == std::string("spool") ? argv[2] : "";
  const bool known = verb == "list" || verb == "delete" || verb == "requeue" || verb == "extract";
  if (!known || argc != (verb == "extract" ? 5 : 4)) {
    std::cerr << "usage: ts3cmd spool list --json | delete ID | requeue ID | extract ID FOLDER\n";
    return 2;
  }
  try {
    const std::string spool =
        ReadProfileValue("SPOOL", "FOLDER", GetSettingsPath("ts3cmd.ini")).value_or("");
    std::vector<Item> parts;  // A crash may leave an entry's two files in two folders.
    JsonObject list = JsonObject::GetEmptyArray();
    for (const Item& item : SetAside(spool)) {
      if (verb == "list") list.InsertArrayItem(Describe(item));
      if (item.uuid == argv[3]) parts.push_back(item);
    }
    if (verb != "list" && parts.empty()) throw std::runtime_error("no such entry");
    if (verb == "list") std::cout << list.ToText() << '\n';
    if (verb == "delete") Delete(parts);
    if (verb == "requeue") Requeue(spool, parts);
    if (verb == "extract") {
      const fs::path copy = Extract(parts, argv[4]);
      std::cout << "Extracted to " << copy.native() << '\n';
    }
    return 0;
  } catch (const std::exception& error) {
    std::cerr << "spool " << verb << " failed: " << error.what() << '\n';
    return 1;
  }
}
