#include "agent/store/drive_store.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <ctime>

#include "agent/base/log.h"
#include "common/crypto.h"
#include "common/keyed_database.h"
#include "common/passphrase.h"
#include "common/places.h"

namespace agent {
namespace {

constexpr char kSchema[] = R"(
CREATE TABLE IF NOT EXISTS accounts (
  token_sha256 TEXT PRIMARY KEY, email TEXT, user_info TEXT, session_key TEXT);
CREATE TABLE IF NOT EXISTS drives (
  email TEXT, id TEXT, guid TEXT, record TEXT, position INTEGER, unsent INTEGER,
  PRIMARY KEY (email, id));
CREATE TABLE IF NOT EXISTS mounts (
  email TEXT, guid TEXT, path TEXT, service TEXT, needed_one_time_values INTEGER);
)";

std::string KeyOf(const std::string& token) { return HexEncode(Sha256(token)); }

JsonObject ObjectFrom(const std::string& text) {
  auto json = JsonObject::Parse(text);
  return json && json->IsObject() ? std::move(*json) : JsonObject::GetEmptyObject();
}

bool IsStoredAlike(const Drive& a, const Drive& b) {
  return a.id == b.id && a.guid == b.guid && a.unsent == b.unsent &&
         a.record.ToText() == b.record.ToText();
}

void WriteDrives(KeyedDatabase& database, const std::string& email, const Drives& drives) {
  database.Transaction([&] {
    database.Run("DELETE FROM drives WHERE email = ?", {email});
    for (long long position = 0; const Drive& drive : drives) {
      database.Run(
          "INSERT INTO drives (email, id, guid, record, position, unsent)"
          " VALUES (?, ?, ?, ?, ?, ?)",
          {email, drive.id, drive.guid, drive.record.ToText(), position++,
           static_cast<long long>(drive.unsent)});
    }
  });
}

bool HasContent(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 ? status.st_size > 0 : errno != ENOENT;
}

// With the journal of a write that was cut short, which belongs to it.
bool SetAside(const std::string& path) {
  const std::string aside =
      path + ".unreadable-" + std::to_string(std::time(nullptr)) + "-" + NewUUID().substr(0, 8);
  if (std::rename(path.c_str(), aside.c_str()) != 0) return false;
  TS_LOG(ERROR, kLogAgent, "drives.dat is kept as %s", aside.c_str());
  return std::rename((path + "-journal").c_str(), (aside + "-journal").c_str()) == 0 ||
         errno == ENOENT;
}

}  // namespace

DriveStore::DriveStore() {
  const std::string path = GetSettingsPath("drives.dat");
  if (!Open(path) && SetAside(path)) Open(path);
}

DriveStore::~DriveStore() = default;

// False when the file will never open.
bool DriveStore::Open(const std::string& path) try {
  auto database = std::make_unique<KeyedDatabase>(path, GetPassphrase("drives").value_or(""));
  database->RunScript(kSchema);
  for (const SqlRow& row :
       database->Query("SELECT email, id, guid, record, unsent FROM drives ORDER BY position")) {
    drives_[row.Text(0)].push_back({.guid = row.Text(2),
                                    .id = row.Text(1),
                                    .record = ObjectFrom(row.Text(3)),
                                    .unsent = static_cast<Drive::Unsent>(row.Number(4))});
  }
  database_ = std::move(database);
  return true;
} catch (const DatabaseError& error) {
  TS_LOG(ERROR, kLogAgent, "drives.dat cannot be opened: %s", error.what());
  if (!error.lasting && HasContent(path)) throw;
  return !error.lasting;
}

Drives DriveStore::DrivesOf(const std::string& email) const {
  const std::lock_guard lock(mutex_);
  const auto found = drives_.find(email);
  return found == drives_.end() ? Drives() : found->second;
}

std::optional<Drive> DriveStore::Find(const std::string& email, const std::string& id) const {
  Drives drives = DrivesOf(email);
  Drive* drive = FindDrive(drives, id);
  return drive ? std::optional(std::move(*drive)) : std::nullopt;
}

std::optional<Drive> DriveStore::FindByGuid(const std::string& email,
                                            const std::string& guid) const {
  Drives drives = DrivesOf(email);
  Drive* drive = FindDriveByGuid(drives, guid);
  return drive ? std::optional(std::move(*drive)) : std::nullopt;
}

bool DriveStore::Change(const std::string& email, const Edit& edit) {
  return Apply(email, edit, /*even_unwritten=*/false);
}

void DriveStore::Note(const std::string& email, const Edit& edit) {
  Apply(email, edit, /*even_unwritten=*/true);
}

bool DriveStore::Apply(const std::string& email, const Edit& edit, bool even_unwritten) {
  if (email.empty()) return false;  // An account of which only the token is known so far.
  const std::lock_guard lock(mutex_);
  Drives& drives = drives_[email];
  Drives changed = drives;
  edit(changed);
  const bool written =
      (!unwritten_.contains(email) && std::ranges::equal(drives, changed, IsStoredAlike)) ||
      Use([&](KeyedDatabase& database) { WriteDrives(database, email, changed); });
  if (!written && !even_unwritten) return false;
  drives = std::move(changed);
  if (written) {
    unwritten_.erase(email);
  } else {
    unwritten_.insert(email);
  }
  return written;
}

std::vector<KnownMount> DriveStore::GetMounts() {
  const std::lock_guard lock(mutex_);
  std::vector<KnownMount> mounts;
  Use([&](KeyedDatabase& database) {
    for (const SqlRow& row : database.Query("SELECT * FROM mounts")) {
      mounts.push_back({row.Text(0), row.Text(1), row.Text(2), row.Text(3), row.Number(4) != 0});
    }
  });
  return mounts;
}

void DriveStore::SetMounts(const std::vector<KnownMount>& mounts) {
  const std::lock_guard lock(mutex_);
  Use([&](KeyedDatabase& database) {
    database.Transaction([&] {
      database.Run("DELETE FROM mounts");
      for (const KnownMount& mount : mounts) {
        database.Run("INSERT INTO mounts VALUES (?, ?, ?, ?, ?)",
                     {mount.email, mount.guid, mount.path, mount.service,
                      mount.needed_one_time_values ? 1LL : 0LL});
      }
    });
  });
}

void DriveStore::LoadAccount(TSCore& core) {
  const std::lock_guard lock(mutex_);
  Use([&](KeyedDatabase& database) {
    const auto row =
        database.QueryOne("SELECT user_info, session_key FROM accounts WHERE token_sha256 = ?",
                          {KeyOf(core.GetToken())});
    if (!row) return;
    core.SetUserInfo(UserInfo::FromJson(ObjectFrom(row->Text(0))));
    core.SetSession(row->Text(1));
  });
}

void DriveStore::SaveAccount(const TSCore& core) {
  const UserInfo user = core.GetUserInfo();
  const std::lock_guard lock(mutex_);
  Use([&](KeyedDatabase& database) {
    database.Run("INSERT OR REPLACE INTO accounts VALUES (?, ?, ?, ?)",
                 {KeyOf(core.GetToken()), user.email, user.ToJson().ToText(), core.GetSession()});
  });
}

void DriveStore::ForgetAccount(const std::string& token) {
  const std::lock_guard lock(mutex_);
  Use([&](KeyedDatabase& database) {
    database.Run("DELETE FROM accounts WHERE token_sha256 = ?", {KeyOf(token)});
  });
}

bool DriveStore::Use(const std::function<void(KeyedDatabase&)>& work) try {
  if (database_) work(*database_);
  return database_ != nullptr;
} catch (const DatabaseError& error) {
  TS_LOG(ERROR, kLogAgent, "drives.dat: %s", error.what());
  return false;
}

}  // namespace agent
