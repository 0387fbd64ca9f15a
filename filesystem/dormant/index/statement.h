#pragma once

#include <memory>
#include <string>

#include "common/aerror.h"

class Database;
struct sqlite3_stmt;

// A prepared statement of the index database, for one thread at a time. Results are SQLite's.
class DBStmt {
 public:
  DBStmt() = default;
  // A negative `length` takes the whole text. Throws ACCESS_VIOLATION.
  DBStmt(Database* database, const char* sql, int length);
  // Copies share the statement with its bound values, and read its row from the first column.
  DBStmt(const DBStmt& other) : statement_(other.statement_) {}
  DBStmt& operator=(const DBStmt& other);
  virtual ~DBStmt() = default;

  // Parameters count from 1. A text is copied.
  int BindT(int index, const std::string& text);
  int BindT(int index, const char* text);
  int BindT(int index, int number);
  int BindT(int index, long long number);
  // The same for the next parameter. Throws ACCESS_VIOLATION where SQLite refuses.
  template <class Value>
  DBStmt& operator<<(const Value& value) {
    if (BindT(bind_index_++, value) != 0) throw AERROR::ACCESS_VIOLATION;
    return *this;
  }
  void ResetBindIndex() { bind_index_ = 1; }

  // Steps, and starts at the first column: SQLITE_ROW, SQLITE_DONE or a failure.
  int Execute();
  int Next() { return Execute(); }
  int Reset();

  // Reads the next column of the row. NULL gives the empty text, or 0.
  DBStmt& operator>>(std::string& text);
  DBStmt& operator>>(int& number);
  DBStmt& operator>>(long long& number);
  void ResetColumnIndex() { column_index_ = 0; }

  std::string GetQuery() const;
  std::string GetExpandedQuery() const;  // With the bound values.

 private:
  std::shared_ptr<sqlite3_stmt> statement_;
  int bind_index_ = 1;
  int column_index_ = 0;
};
