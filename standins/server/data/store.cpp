#include "standins/server/data/store.h"

#include "common/passphrase.h"
#include "common/text.h"

namespace server {
namespace {

constexpr char kSchema[] = R"(
CREATE TABLE IF NOT EXISTS accounts (
  id INTEGER PRIMARY KEY,
  email TEXT NOT NULL UNIQUE,
  kind INTEGER NOT NULL,
  password_hash TEXT NOT NULL,
  team TEXT NOT NULL DEFAULT '',
  maintainer INTEGER NOT NULL DEFAULT 0,
  awaits_first_use INTEGER NOT NULL DEFAULT 0);

-- A drive has an account or a team. Only a published one has a snapshot.
CREATE TABLE IF NOT EXISTS drives (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  guid TEXT NOT NULL,
  account INTEGER REFERENCES accounts,
  team TEXT,
  info TEXT NOT NULL,
  snapshot TEXT);

CREATE TABLE IF NOT EXISTS member_copies (
  drive INTEGER NOT NULL REFERENCES drives ON DELETE CASCADE,
  account INTEGER NOT NULL REFERENCES accounts,
  info TEXT NOT NULL,
  PRIMARY KEY (drive, account));

CREATE TABLE IF NOT EXISTS locks (
  drive INTEGER NOT NULL REFERENCES drives ON DELETE CASCADE,
  folded_path TEXT NOT NULL,
  path TEXT NOT NULL,
  item_id TEXT NOT NULL,
  account INTEGER NOT NULL REFERENCES accounts,
  device_guid TEXT NOT NULL,
  device_name TEXT NOT NULL,
  PRIMARY KEY (drive, folded_path));

CREATE TABLE IF NOT EXISTS subscriptions (
  device INTEGER NOT NULL REFERENCES devices ON DELETE CASCADE,
  drive INTEGER NOT NULL REFERENCES drives ON DELETE CASCADE,
  hook TEXT NOT NULL UNIQUE,
  channel TEXT NOT NULL UNIQUE,
  PRIMARY KEY (device, drive));
)";

// A token is looked up by its digest, so that the time of a search tells nothing about it. Of a
// two-factor account's device the secret counts, as anybody can learn its guid; others have "".
std::string DevicesTable(const char* name) {
  return std::string("CREATE TABLE ") + name + R"( (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  account INTEGER NOT NULL REFERENCES accounts,
  guid TEXT NOT NULL,
  name TEXT NOT NULL,
  token TEXT NOT NULL,
  token_digest TEXT NOT NULL UNIQUE,
  session_key TEXT NOT NULL,
  approved INTEGER NOT NULL,
  secret_digest TEXT NOT NULL,
  UNIQUE (account, guid, secret_digest));)";
}

// A device from before the secrets keeps its token, and is approved anew at its next sign-in.
constexpr char kAddSecrets[] = R"(
INSERT INTO new_devices
  SELECT id, account, guid, name, token, token_digest, session_key, approved, '' FROM devices;
DROP TABLE devices;
ALTER TABLE new_devices RENAME TO devices;
)";

constexpr int kVersion = 3;  // Of what the tables hold.

}  // namespace

Store::Store(const std::string& path) : database(path, GetPassphrase("server").value_or("")) {
  const auto version = [this] {
    return database.QueryOne("PRAGMA user_version").value().Number(0);
  };
  if (version() >= kVersion) return;
  // Else the old table's rows would take along all that refers to them. It can't be set within.
  database.RunScript("PRAGMA foreign_keys = OFF");
  database.Transaction([&] {
    const long long before = version();  // Another process may have been quicker.
    if (before == 0) database.RunScript((DevicesTable("devices") + kSchema).c_str());
    if (before == 1) drives.RemovePublishedDetours();
    if (before == 1 || before == 2)
      database.RunScript((DevicesTable("new_devices") + kAddSecrets).c_str());
    database.RunScript(string_format("PRAGMA user_version = %d", kVersion).c_str());
  });
  database.RunScript("PRAGMA foreign_keys = ON");
}

long long Store::ForeignVersion() {
  return database.QueryOne("PRAGMA data_version").value().Number(0);
}

}  // namespace server
