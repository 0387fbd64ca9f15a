#include "standins/server/data/locks.h"

#include "platform/unicode.h"

namespace server {
namespace {

std::string Folded(const std::string& path) { return platform::ToLower(unicodeNFC(path)); }

std::vector<FileLock> Select(KeyedDatabase& database, const std::string& condition,
                             KeyedDatabase::Values values) {
  const std::string sql =
      "SELECT path, item_id, account, email, device_guid, device_name"
      " FROM locks JOIN accounts ON accounts.id = account " +
      condition;
  std::vector<FileLock> locks;
  for (const SqlRow& row : database.Query(sql.c_str(), values)) {
    locks.push_back(
        {row.Text(0), row.Text(1), row.Number(2), row.Text(3), row.Text(4), row.Text(5)});
  }
  return locks;
}

}  // namespace

std::optional<FileLock> Locks::Find(long long drive, const std::string& path) const {
  const auto found =
      Select(database_, "WHERE drive = ? AND folded_path = ?", {drive, Folded(path)});
  return found.empty() ? std::nullopt : std::optional(found.front());
}

std::vector<FileLock> Locks::OfDrive(long long drive) const {
  return Select(database_, "WHERE drive = ? ORDER BY folded_path", {drive});
}

bool Locks::Add(long long drive, const FileLock& lock) {
  return database_.Run("INSERT OR IGNORE INTO locks VALUES (?, ?, ?, ?, ?, ?, ?)",
                       {drive, Folded(lock.path), lock.path, lock.item_id, lock.account,
                        lock.device_guid, lock.device_name});
}

void Locks::Remove(long long drive, const FileLock& lock) {
  database_.Run("DELETE FROM locks WHERE drive = ? AND folded_path = ?",
                {drive, Folded(lock.path)});
}

}  // namespace server
