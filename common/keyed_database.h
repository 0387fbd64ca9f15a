// An enciphered SQLite file that only its user can read. Several processes may have it open.
//
//   for (const SqlRow& row : database.Query("SELECT id, name FROM t WHERE owner = ?", {owner}))
//     Show(row.Number(0), row.Text(1));
//
// For one thread at a time. Every failure is thrown as DatabaseError; a change that has returned
// outlives a power cut.
#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

struct sqlite3;

// Its text is SQLite's, and holds no bound value.
struct DatabaseError : std::runtime_error {
  explicit DatabaseError(const std::string& text, bool is_lasting = false)
      : std::runtime_error(text), lasting(is_lasting) {}

  // The file is damaged, of another passphrase or of other tables. After anything else, such as a
  // full disk, the same call may succeed later.
  const bool lasting;
};

using SqlValue = std::variant<std::monostate, long long, std::string>;  // The first is NULL.

struct SqlRow {
  // NULL, or a value of the other kind, gives 0 or the empty text.
  long long Number(size_t column) const;
  std::string Text(size_t column) const;

  std::vector<SqlValue> columns;
};

class KeyedDatabase {
 public:
  using Values = std::initializer_list<SqlValue>;

  // Creates the file and its folder when they are missing. A file that the passphrase doesn't open
  // is left as it is.
  KeyedDatabase(const std::string& path, const std::string& passphrase);

  // Any number of statements, without parameters.
  void RunScript(const char* sql);

  // One statement. Run answers how many rows it has changed, Insert the new row's id.
  std::vector<SqlRow> Query(const char* sql, Values values = {});
  std::optional<SqlRow> QueryOne(const char* sql, Values values = {});
  int Run(const char* sql, Values values = {});
  long long Insert(const char* sql, Values values);

  // All of `changes`, or nothing when it throws. They don't nest.
  void Transaction(const std::function<void()>& changes);

 private:
  void Check(int result) const;

  std::unique_ptr<sqlite3, int (*)(sqlite3*)> connection_;
};
