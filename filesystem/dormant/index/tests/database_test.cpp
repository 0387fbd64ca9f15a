#include "filesystem/dormant/index/database.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <thread>

#include "common/log.h"
#include "tests/support/recording_log.h"
#include "tests/support/support.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class IndexDatabase : public testing::Test {
 protected:
  IndexDatabase() { BindModuleLogger(&log); }
  ~IndexDatabase() override { UnbindModuleLogger(); }

  static std::vector<std::string> Column(Database& database, const char* sql) {
    std::vector<std::string> values;
    for (DBStmt rows = database.CreateStmt(sql); rows.Next() == SQLITE_ROW;) {
      rows >> values.emplace_back();
    }
    return values;
  }

  RecordingLog log;
  const TempDir temp;
  const std::string path = temp / "a/b/drive";
  const std::string key = std::string(Database::kKeyLength, 'k');
};

TEST_F(IndexDatabase, OnlyItsKeyOpensItAgain) {
  EXPECT_EQ(Database(path.c_str(), key).ExecuteQuery("INSERT INTO config VALUES ('a', 'private')"),
            SQLITE_OK);
  EXPECT_THAT(ReadFile(path + ".index"),
              Not(testing::AnyOf(HasSubstr("private"), HasSubstr("SQLite format"))));
  EXPECT_THROW(Database(path.c_str(), key.substr(1) + "x"), AERROR);
  EXPECT_THROW(Database((temp / "clear").c_str(), ""), AERROR);
  EXPECT_FALSE(Exists(temp / "clear.index"));
  EXPECT_THROW(Database((path + ".index/below").c_str(), key), AERROR);

  Database again(path.c_str(), key);
  EXPECT_THAT(Column(again, "SELECT value FROM config"), ElementsAre("private"));
  EXPECT_THAT(Column(again, "PRAGMA user_version"), ElementsAre("1"));
  EXPECT_THAT(log.Text(), HasSubstr("Open database drive("));
  EXPECT_THAT(log.Text(), Not(HasSubstr("kkkk")));
}

TEST_F(IndexDatabase, OfflineItemsShowBesideTheOthersAndDoNotLast) {
  constexpr char kItems[] =
      "SELECT filename || ' ' || status FROM folder_structure_detail_view ORDER BY id";
  {
    Database database(path.c_str(), key);
    ASSERT_EQ(database.ExecuteQuery(R"(
      INSERT INTO folder_structure VALUES ('1', 'root');
      INSERT INTO file_info (id, filename, parent_id) VALUES ('1', 'a', 'root'), ('1', 'b', 'other');
      INSERT INTO offline_folder_structure VALUES ('2', 'root');
      INSERT INTO offline_file_info (id, filename, parent_id) VALUES ('2', 'c', 'root'))"),
              SQLITE_OK);
    EXPECT_THAT(Column(database, kItems), ElementsAre("a online", "c offline"));
    EXPECT_THAT(Column(database, "SELECT status FROM folder_structure_view ORDER BY id"),
                ElementsAre("online", "offline"));
  }
  Database database(path.c_str(), key);
  EXPECT_THAT(Column(database, kItems), ElementsAre("a online"));
}

TEST_F(IndexDatabase, AStatementKeepsItsValuesAndItsConnection) {
  DBStmt row;
  {
    Database database(path.c_str(), key);
    EXPECT_THROW(database.CreateStmt("SELECT FROM"), AERROR);
    DBStmt original = database.CreateStmt("SELECT ?, ?, ?, NULL");
    original << 0 << -7 << (1LL << 40);
    original.ResetBindIndex();
    original << std::string("it's a text that is gone before the step");
    row = original;
  }
  ASSERT_EQ(row.Execute(), SQLITE_ROW);
  std::string text, null = "x";
  int small = 0;
  long long large = 0;
  row >> text >> small >> large >> null;
  EXPECT_EQ(std::tuple(text, small, large, null),
            std::tuple("it's a text that is gone before the step", -7, 1LL << 40, ""));
  EXPECT_THAT(row.GetExpandedQuery(), HasSubstr("-7"));
  EXPECT_EQ(row.Next(), SQLITE_DONE);
}

TEST_F(IndexDatabase, TransactionsTakeTurnsAndEndWhole) {
  Database database(path.c_str(), key);
  database.ExecuteQuery("INSERT INTO map_file VALUES ('counter', '', 0)");
  std::vector<std::jthread> threads;
  for (const bool commit : {true, false, true}) {
    threads.emplace_back([&, commit] {
      for (int i = 0; i < 5; ++i) {
        EXPECT_TRUE(database.BeginTrans());
        database.ExecuteQuery("UPDATE map_file SET last_fetch = last_fetch + 1");
        if (!commit) database.Rollback();
        EXPECT_TRUE(!commit || database.Commit());
      }
    });
  }
  threads.clear();

  // A reader on another connection makes the commit fail.
  Database other(path.c_str(), key);
  DBStmt reading = other.CreateStmt("SELECT * FROM map_file");
  ASSERT_EQ(reading.Execute(), SQLITE_ROW);
  EXPECT_TRUE(database.BeginTrans());
  database.ExecuteQuery("DELETE FROM map_file");
  EXPECT_FALSE(database.Commit());
  EXPECT_THAT(Column(database, "SELECT last_fetch FROM map_file"), ElementsAre("10"));
}

}  // namespace
}  // namespace test
