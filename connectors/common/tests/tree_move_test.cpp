#include "connectors/common/tree_move.h"

#include <gmock/gmock.h>

#include <set>

#include "tests/support/support.h"

namespace {

using testing::ElementsAre;

class TreeMoveTest : public testing::Test {
 protected:
  AERROR Has(const StoredObject& object) {
    return objects_.contains(object.path) ? AERROR::SUCCESS : AERROR::FILE_NOT_FOUND;
  }

  std::set<std::string> objects_ = {"c/a/", "c/a//odd", "c/a/f", "c/a/sub/", "c/ab"};
  ObjectStore store_ = {
      .list =
          [this](const std::string& prefix, std::vector<StoredObject>& found) {
            for (const std::string& path : objects_) {
              if (path.starts_with(prefix)) found.push_back({path, path.ends_with('/')});
            }
            return AERROR::SUCCESS;
          },
      .copy =
          [this](const StoredObject& source, const std::string& target) {
            if (Has(source) == AERROR::SUCCESS) objects_.insert(target);
            return Has(source);
          },
      .remove =
          [this](const StoredObject& object) {
            return objects_.erase(object.path) ? AERROR::SUCCESS : AERROR::FILE_NOT_FOUND;
          },
      .look_up = [this](const StoredObject& object) { return Has(object); },
      .undo_copy = true,
  };
};

TEST_F(TreeMoveTest, TakesWhatWasListedAndNothingElse) {
  store_.list = [this, list = store_.list](const std::string& prefix, auto& found) {
    const AERROR result = list(prefix, found);
    objects_.erase("c/a/f");
    objects_.insert("c/a/late");
    return result;
  };
  EXPECT_EQ(MoveTree(store_, "c/a/", "c/z/"), AERROR::SUCCESS);
  EXPECT_THAT(objects_, ElementsAre("c/a/late", "c/ab", "c/z/", "c/z//odd", "c/z/sub/"));
  EXPECT_EQ(DeleteTree(store_, "c/z/", true), AERROR::DIR_NOT_EMPTY) << "no listing shows odd";
  EXPECT_TRUE(objects_.erase("c/z//odd") && objects_.contains("c/z/sub/"));
  objects_.insert("c/z/f");
  EXPECT_EQ(DeleteTree(store_, "c/z/", false), AERROR::DIR_NOT_EMPTY);
  EXPECT_TRUE(objects_.contains("c/z/f"));
  EXPECT_EQ(DeleteTree(store_, "c/z/", true), AERROR::SUCCESS);
  EXPECT_THAT(objects_, ElementsAre("c/a/late", "c/ab"));
}

TEST_F(TreeMoveTest, AnAnswerThatIsLostLeavesNoFolderInTwoHalves) {
  std::set<std::string> copied;
  store_.copy = [&, copy = store_.copy](const StoredObject& source, const std::string& target) {
    const AERROR result = copy(source, target);
    return copied.insert(target).second ? AERROR::FAILED : result;
  };
  EXPECT_EQ(MoveTree(store_, "c/a/", "c/z/"), AERROR::SUCCESS);
  EXPECT_THAT(objects_, ElementsAre("c/ab", "c/z/", "c/z//odd", "c/z/f", "c/z/sub/"));
}

TEST_F(TreeMoveTest, WhatCannotWorkChangesNothing) {
  const auto before = objects_;
  EXPECT_EQ(MoveTree(store_, "c/a/", "c/a/"), AERROR::SUCCESS);
  EXPECT_EQ(MoveObject(store_, {"c/ab"}, "c/ab"), AERROR::SUCCESS);
  EXPECT_EQ(MoveTree(store_, "c/a/", "c/a/sub/a/"), AERROR::INVALID_PARAMETER);
  EXPECT_EQ(DeleteTree(store_, "c/a", true), AERROR::INVALID_PARAMETER);

  store_.copy = [](auto&, auto&) { return AERROR::FILE_NOT_FOUND; };
  EXPECT_EQ(MoveTree(store_, "c/a/", "missing/a/"), AERROR::FAILED);

  store_.list = [](auto&, auto& found) { return found.push_back({"c/a/f"}), AERROR::TIMEDOUT; };
  EXPECT_EQ(DeleteTree(store_, "c/a/", true), AERROR::TIMEDOUT);
  EXPECT_EQ(objects_, before);
}

TEST_F(TreeMoveTest, WhatSomebodySavesBeforeTheSourceGoesStays) {
  const ObjectStore store = store_;
  for (const bool compares : {false, true}) {
    for (const bool is_busy : {false, true}) {
      for (const bool saves : {false, true}) {
        SCOPED_TRACE(testing::Message() << compares << is_busy << saves);
        objects_ = {"old"};
        std::string version = "1";
        bool holds_up = is_busy;
        store_.compares_versions = compares;
        store_.version = [&](const std::string&, std::string& found) {
          found = version;
          return AERROR::SUCCESS;
        };
        store_.copy = [&](const StoredObject& source, const std::string& target) {
          if (saves && !is_busy) version = "2";
          return store.copy(source, target);
        };
        store_.remove = [&](const StoredObject& object) {
          if (saves) version = "2";
          if (std::exchange(holds_up, false)) return AERROR::RETRY;
          if (compares && object.version != version) return AERROR::ALREADY_EXISTS;
          return store.remove(object);
        };
        EXPECT_EQ(MoveObject(store_, {"old"}, "new"), saves ? AERROR::TIMEDOUT : AERROR::SUCCESS);
        EXPECT_EQ(objects_.contains("old"), saves);
        EXPECT_TRUE(objects_.contains("new"));
      }
    }
  }
}

TEST_F(TreeMoveTest, ACopyIsUndoneOnlyWhenItsSourceIsSureToStay) {
  const struct {
    AERROR answer;
    bool deleted;
    AERROR result;
    std::set<std::string> left;
  } cases[] = {
      {AERROR::FAILED, false, AERROR::FAILED, {"old"}},
      {AERROR::TIMEDOUT, false, AERROR::TIMEDOUT, {"new", "old"}},
      {AERROR::TIMEDOUT, true, AERROR::SUCCESS, {"new"}},
  };
  for (const auto& each : cases) {
    objects_ = {"old"};
    store_.remove = [&](const StoredObject& object) {
      if (object.path != "old" || each.deleted) objects_.erase(object.path);
      return object.path == "old" ? each.answer : AERROR::SUCCESS;
    };
    EXPECT_EQ(MoveObject(store_, {"old"}, "new"), each.result);
    EXPECT_EQ(objects_, each.left);
  }
}

}  // namespace
