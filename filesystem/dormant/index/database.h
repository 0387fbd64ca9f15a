// The index of a drive: an encrypted SQLite file that can hold its paths, folders and items.
// No drive opens one so far; the tree lives in memory.
#pragma once

#include <memory>
#include <mutex>
#include <string_view>

#include "filesystem/dormant/index/statement.h"

struct sqlite3;

// May be used by several threads. Results that are an int are SQLite's.
class Database {
 public:
  static constexpr size_t kKeyLength = 256;
  using RowCallback = int (*)(void* context, int columns, char** values, char** names);

  // Opens or creates `path` + ".index" with its folders; a relative path starts at the root. The
  // key is the deployment's, and is neither kept nor logged. Throws ACCESS_VIOLATION, also for a
  // key of another length than kKeyLength and for a file that was written with another key.
  Database(const char* path, std::string_view key);
  virtual ~Database() = default;

  // The connection stays open for as long as anybody holds it, or a statement of it.
  std::shared_ptr<sqlite3> GetDB() const { return db_; }

  // A failure is logged with the text: values belong into a statement's parameters.
  int ExecuteQuery(const char* sql, RowCallback callback = nullptr, void* context = nullptr);

  // The process has one transaction at a time. After BeginTrans, whatever it has answered, the same
  // thread calls Commit or Rollback. A commit that fails is rolled back.
  [[nodiscard]] bool BeginTrans();
  [[nodiscard]] bool Commit();
  void Rollback();

  // Both throw ACCESS_VIOLATION for a text that is no statement.
  DBStmt CreateStmt(const char* sql) { return DBStmt(this, sql, -1); }
  std::unique_ptr<DBStmt> CreateStmtPtr(const char* sql) {
    return std::make_unique<DBStmt>(this, sql, -1);
  }

  void LogLastError() const;

 private:
  void PrepareTables();

  static std::mutex trans_lock_;
  std::shared_ptr<sqlite3> db_;
};
