#include "filesystem/dormant/index/database.h"

#define SQLITE_HAS_CODEC 1  // Declares sqlite3_key_v2.
#include <sqlite3.h>

#include "common/aerror.h"
#include "common/files.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"

namespace {

// The temporary tables hold the items that are marked offline.
constexpr char kSchema[] = R"(
PRAGMA temp_store = MEMORY;

CREATE TABLE IF NOT EXISTS config (key TEXT, value TEXT, PRIMARY KEY (key));

CREATE TABLE IF NOT EXISTS map_file (path TEXT, id TEXT, last_fetch INTEGER, PRIMARY KEY (path));
CREATE INDEX IF NOT EXISTS map_file_id_index ON map_file (id);
CREATE INDEX IF NOT EXISTS map_file_path_index ON map_file (path);

CREATE TABLE IF NOT EXISTS folder_structure (id TEXT, parent_id TEXT, PRIMARY KEY (id, parent_id));
CREATE INDEX IF NOT EXISTS folder_structure_id_index ON folder_structure (id);
CREATE INDEX IF NOT EXISTS folder_structure_parent_id_index ON folder_structure (parent_id);

CREATE TABLE IF NOT EXISTS file_info (
  id TEXT, attributes INTEGER, filesize INTEGER, creation DATETIME, lastaccess DATETIME,
  lastwrite DATETIME, filename TEXT, context TEXT, parent_id TEXT, PRIMARY KEY (id, parent_id));
CREATE INDEX IF NOT EXISTS file_info_filename_index ON file_info (filename);
CREATE INDEX IF NOT EXISTS file_info_parent_id_index ON file_info (parent_id);

CREATE TEMP TABLE IF NOT EXISTS offline_folder_structure (
  id TEXT, parent_id TEXT, PRIMARY KEY (id, parent_id));
CREATE INDEX IF NOT EXISTS temp.folder_structure_id_index ON offline_folder_structure (id);
CREATE INDEX IF NOT EXISTS temp.folder_structure_parent_id_index
  ON offline_folder_structure (parent_id);

CREATE TEMP TABLE IF NOT EXISTS offline_file_info (
  id TEXT, attributes INTEGER, filesize INTEGER, creation DATETIME, lastaccess DATETIME,
  lastwrite DATETIME, filename TEXT, context TEXT, parent_id TEXT, PRIMARY KEY (id, parent_id));
CREATE INDEX IF NOT EXISTS temp.file_info_filename_index ON offline_file_info (filename);
CREATE INDEX IF NOT EXISTS temp.file_info_parent_id_index ON offline_file_info (parent_id);

CREATE TEMP VIEW IF NOT EXISTS folder_structure_view AS
  SELECT *, 'online' AS status FROM folder_structure
  UNION SELECT *, 'offline' AS status FROM offline_folder_structure;

CREATE TEMP VIEW IF NOT EXISTS folder_structure_detail_view AS
  SELECT id, attributes, filesize, creation, lastaccess, lastwrite, filename, context, parent_id,
         'online' AS status
    FROM file_info JOIN folder_structure USING (id, parent_id)
  UNION
  SELECT id, attributes, filesize, creation, lastaccess, lastwrite, filename, context, parent_id,
         'offline' AS status
    FROM offline_file_info JOIN offline_folder_structure USING (id, parent_id);

PRAGMA user_version = 1;
)";

void Require(bool done) {
  if (!done) throw AERROR::ACCESS_VIOLATION;
}

}  // namespace

std::mutex Database::trans_lock_;

Database::Database(const char* path, std::string_view key) {
  // With an empty key SQLite would write the file in the clear.
  Require(path && key.size() == kKeyLength);
  const std::string base = remove_duplicated_slashes(std::string("/") + path);
  const std::string folder = ParentPath(base);
  static_cast<void>(CreateDirectoryRecursively(folder));  // If not, the open fails.
  TS_LOG(MESSAGE, kLogDatabase, "Open database %s(%s) from %s", get_file_name(base).c_str(),
         folder.c_str(), path);

  sqlite3* connection = nullptr;
  const int opened =
      sqlite3_open_v2((base + ".index").c_str(), &connection,
                      SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_FULLMUTEX, nullptr);
  db_.reset(connection, sqlite3_close);
  if (opened != SQLITE_OK) {
    TS_LOG(MESSAGE, kLogDatabase, "Open database failed : %d", opened);
    LogLastError();
    throw AERROR::ACCESS_VIOLATION;
  }
  Require(sqlite3_key_v2(connection, "main", key.data(), key.size()) == SQLITE_OK);
  PrepareTables();
}

void Database::PrepareTables() {
  // The first read shows whether the key fits.
  Require(ExecuteQuery("PRAGMA user_version") == SQLITE_OK);
  Require(ExecuteQuery("VACUUM") == SQLITE_OK);
  Require(ExecuteQuery(kSchema) == SQLITE_OK);
}

int Database::ExecuteQuery(const char* sql, RowCallback callback, void* context) {
  char* error = nullptr;
  const int result = sqlite3_exec(db_.get(), sql, callback, context, &error);
  if (error) {
    TS_LOG(ERROR, kLogDatabase, "%s : %s", error, OrEmpty(sql));
    sqlite3_free(error);
  } else if (result != SQLITE_OK) {
    LogLastError();
  }
  return result;
}

bool Database::BeginTrans() {
  trans_lock_.lock();
  return ExecuteQuery("BEGIN") == SQLITE_OK;
}

bool Database::Commit() {
  const std::lock_guard lock(trans_lock_, std::adopt_lock);
  if (ExecuteQuery("COMMIT") == SQLITE_OK) return true;
  // Left open, it would fail every later BEGIN and swallow what is written outside one.
  if (!sqlite3_get_autocommit(db_.get())) ExecuteQuery("ROLLBACK");
  return false;
}

void Database::Rollback() {
  const std::lock_guard lock(trans_lock_, std::adopt_lock);
  ExecuteQuery("ROLLBACK");
}

void Database::LogLastError() const {
  TS_LOG(ERROR, kLogDatabase, "%s", sqlite3_errmsg(db_.get()));
}
