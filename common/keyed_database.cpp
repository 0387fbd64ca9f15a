#include "common/keyed_database.h"

#define SQLITE_HAS_CODEC 1  // Declares sqlite3_key_v2.
#include <sqlite3.h>
#include <sys/stat.h>

#include <cerrno>

#include "common/files.h"
#include "common/path.h"
#include "platform/folder_lock.h"
#include "platform/system.h"

namespace {

constexpr int kWaitForOtherWriterMs = 10000;

// SQLite would make it readable to all; its journal takes the mode of the file.
void CreatePrivately(const std::string& path) {
  if (!CreateDirectoryRecursively(ParentPath(path)) ||
      (mknod(path.c_str(), S_IFREG | 0600, 0) != 0 && errno != EEXIST)) {
    throw DatabaseError(platform::ErrorText(errno));
  }
}

// The cipher's salt begins the file, and whoever finds that empty makes up one that no other
// connection has. So they take turns until one has written it. Not valid when there is no need.
platform::UniqueFd TakeTurnWhileEmpty(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) == 0 && status.st_size > 0) return {};
  if (platform::UniqueFd turn = platform::LockFolder(ParentPath(path))) return turn;
  throw DatabaseError(platform::ErrorText(errno));
}

int Bind(sqlite3_stmt* statement, int index, const SqlValue& value) {
  if (const auto* number = std::get_if<long long>(&value)) {
    return sqlite3_bind_int64(statement, index, *number);
  }
  const auto* text = std::get_if<std::string>(&value);
  return text ? sqlite3_bind_text64(statement, index, text->data(), text->size(), SQLITE_STATIC,
                                    SQLITE_UTF8)
              : sqlite3_bind_null(statement, index);
}

SqlValue Column(sqlite3_stmt* statement, int index) {
  if (sqlite3_column_type(statement, index) == SQLITE_INTEGER) {
    return sqlite3_column_int64(statement, index);
  }
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement, index));
  if (!text) return {};
  return std::string(text, sqlite3_column_bytes(statement, index));
}

}  // namespace

long long SqlRow::Number(size_t column) const {
  const auto* number = std::get_if<long long>(&columns.at(column));
  return number ? *number : 0;
}

std::string SqlRow::Text(size_t column) const {
  const auto* text = std::get_if<std::string>(&columns.at(column));
  return text ? *text : "";
}

KeyedDatabase::KeyedDatabase(const std::string& path, const std::string& passphrase)
    : connection_(nullptr, sqlite3_close) {
  // With an empty key SQLite would write the file in the clear.
  if (passphrase.empty()) throw DatabaseError("there is no passphrase");
  CreatePrivately(path);
  const platform::UniqueFd turn = TakeTurnWhileEmpty(path);
  sqlite3* connection = nullptr;
  const int opened = sqlite3_open_v2(path.c_str(), &connection, SQLITE_OPEN_READWRITE, nullptr);
  connection_.reset(connection);
  Check(opened);
  Check(sqlite3_key_v2(connection, "main", passphrase.data(), passphrase.size()));
  Check(sqlite3_busy_timeout(connection, kWaitForOtherWriterMs));
  // The first read shows whether the key fits.
  RunScript(
      "SELECT count(*) FROM sqlite_master; PRAGMA foreign_keys = ON; PRAGMA temp_store = MEMORY;"
      "PRAGMA synchronous = EXTRA");
  if (turn) Transaction([] {});  // Writes the first page.
}

void KeyedDatabase::Check(int result) const {
  if (result == SQLITE_OK) return;
  const int kind = result & 0xFF;
  throw DatabaseError(sqlite3_errmsg(connection_.get()),
                      kind == SQLITE_ERROR || kind == SQLITE_CORRUPT || kind == SQLITE_NOTADB);
}

void KeyedDatabase::RunScript(const char* sql) {
  Check(sqlite3_exec(connection_.get(), sql, nullptr, nullptr, nullptr));
}

std::vector<SqlRow> KeyedDatabase::Query(const char* sql, Values values) {
  sqlite3_stmt* statement = nullptr;
  Check(sqlite3_prepare_v2(connection_.get(), sql, -1, &statement, nullptr));
  const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> owner(statement, sqlite3_finalize);
  int index = 0;
  for (const SqlValue& value : values) Check(Bind(statement, ++index, value));

  std::vector<SqlRow> rows;
  for (int step; (step = sqlite3_step(statement)) != SQLITE_DONE;) {
    if (step != SQLITE_ROW) Check(step);
    SqlRow& row = rows.emplace_back();
    for (int i = 0; i < sqlite3_column_count(statement); ++i) {
      row.columns.push_back(Column(statement, i));
    }
  }
  return rows;
}

std::optional<SqlRow> KeyedDatabase::QueryOne(const char* sql, Values values) {
  std::vector<SqlRow> rows = Query(sql, values);
  if (rows.empty()) return std::nullopt;
  return std::move(rows.front());
}

int KeyedDatabase::Run(const char* sql, Values values) {
  Query(sql, values);
  return sqlite3_changes(connection_.get());
}

long long KeyedDatabase::Insert(const char* sql, Values values) {
  Query(sql, values);
  return sqlite3_last_insert_rowid(connection_.get());
}

void KeyedDatabase::Transaction(const std::function<void()>& changes) {
  RunScript("BEGIN IMMEDIATE");
  try {
    changes();
    RunScript("COMMIT");
  } catch (...) {
    // Fails only when the error has ended the transaction already.
    sqlite3_exec(connection_.get(), "ROLLBACK", nullptr, nullptr, nullptr);
    throw;
  }
}
