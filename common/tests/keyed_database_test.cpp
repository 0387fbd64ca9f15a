#include "common/keyed_database.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <future>

#include "tests/support/support.h"

namespace {

TEST(KeyedDatabaseTest, KeepsWhatWasCommittedAndShowsItToNobodyElse) {
  const test::TempDir folder;
  const std::string path = folder / "new/a.dat", odd("it's \0 secret", 13);
  {
    KeyedDatabase database(path, "right");
    database.RunScript("CREATE TABLE t (n INTEGER, s TEXT)");
    EXPECT_EQ(database.Insert("INSERT INTO t VALUES (?, ?)", {1LL << 40, odd}), 1);
    EXPECT_THROW(database.Transaction([&] {
      EXPECT_EQ(database.Run("DELETE FROM t WHERE n > ?", {0}), 1);
      database.Run("DELETE FROM missing");
    }),
                 DatabaseError);
  }
  const std::string stored = test::ReadFile(path);
  EXPECT_THAT(stored, testing::Not(testing::HasSubstr("secret")));
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  for (const char* wrong : {"wrong", ""}) EXPECT_THROW(KeyedDatabase(path, wrong), DatabaseError);
  EXPECT_EQ(test::ReadFile(path), stored);
  const SqlRow row = KeyedDatabase(path, "right").QueryOne("SELECT n, s FROM t").value();
  EXPECT_EQ(row.Number(0), 1LL << 40);
  EXPECT_EQ(row.Text(1), odd);
}

TEST(KeyedDatabaseTest, AllWhoOpenANewFileAtOnceCanUseIt) {
  const test::TempDir folder;
  const auto open = [&] { return KeyedDatabase(folder / "a.dat", "right"); };
  std::vector<std::future<KeyedDatabase>> openings;
  for (int i = 0; i < 4; ++i) openings.push_back(std::async(std::launch::async, open));
  std::vector<KeyedDatabase> databases;
  for (auto& opening : openings) databases.push_back(opening.get());
  for (KeyedDatabase& database : databases) {
    database.RunScript("CREATE TABLE IF NOT EXISTS t (n INTEGER); INSERT INTO t VALUES (1)");
  }
  EXPECT_EQ(open().Query("SELECT n FROM t").size(), databases.size());
}

}  // namespace
