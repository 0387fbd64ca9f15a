#include "filesystem/dormant/index/statement.h"

#include <sqlite3.h>

#include "common/aerror.h"
#include "common/text.h"
#include "filesystem/dormant/index/database.h"

DBStmt::DBStmt(Database* database, const char* sql, int length) {
  if (!database || !sql) throw AERROR::ACCESS_VIOLATION;
  const std::shared_ptr<sqlite3> connection = database->GetDB();
  sqlite3_stmt* prepared = nullptr;
  if (sqlite3_prepare_v2(connection.get(), sql, length, &prepared, nullptr) != SQLITE_OK) {
    database->LogLastError();
    throw AERROR::ACCESS_VIOLATION;
  }
  // It holds the connection, which SQLite would refuse to close before it.
  statement_.reset(prepared, [connection](sqlite3_stmt* done) { sqlite3_finalize(done); });
}

DBStmt& DBStmt::operator=(const DBStmt& other) {
  statement_ = other.statement_;
  bind_index_ = 1;
  column_index_ = 0;
  return *this;
}

int DBStmt::BindT(int index, const std::string& text) {
  return sqlite3_bind_text64(statement_.get(), index, text.data(), text.size(), SQLITE_TRANSIENT,
                             SQLITE_UTF8);
}

int DBStmt::BindT(int index, const char* text) {
  return sqlite3_bind_text(statement_.get(), index, text, -1, SQLITE_TRANSIENT);
}

int DBStmt::BindT(int index, int number) {
  return sqlite3_bind_int(statement_.get(), index, number);
}

int DBStmt::BindT(int index, long long number) {
  return sqlite3_bind_int64(statement_.get(), index, number);
}

int DBStmt::Execute() {
  column_index_ = 0;
  return sqlite3_step(statement_.get());
}

int DBStmt::Reset() { return sqlite3_reset(statement_.get()); }

DBStmt& DBStmt::operator>>(std::string& text) {
  const int column = column_index_++;
  const auto* bytes = reinterpret_cast<const char*>(sqlite3_column_text(statement_.get(), column));
  text.assign(OrEmpty(bytes), bytes ? sqlite3_column_bytes(statement_.get(), column) : 0);
  return *this;
}

DBStmt& DBStmt::operator>>(int& number) {
  number = sqlite3_column_int(statement_.get(), column_index_++);
  return *this;
}

DBStmt& DBStmt::operator>>(long long& number) {
  number = sqlite3_column_int64(statement_.get(), column_index_++);
  return *this;
}

std::string DBStmt::GetQuery() const { return OrEmpty(sqlite3_sql(statement_.get())); }

std::string DBStmt::GetExpandedQuery() const {
  const std::unique_ptr<char, void (*)(void*)> text(sqlite3_expanded_sql(statement_.get()),
                                                    sqlite3_free);
  return OrEmpty(text.get());
}
