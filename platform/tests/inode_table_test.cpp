#include "platform/linux/tsfuse/inode_table.h"

#include <gtest/gtest.h>

namespace platform::tsfuse {
namespace {

struct stat Item(ino_t number, mode_t type = S_IFREG, off_t size = 0) {
  struct stat attributes = {};
  attributes.st_ino = number;
  attributes.st_mode = type;
  attributes.st_size = size;
  return attributes;
}

TEST(InodeTable, AnInodeLivesUntilEveryLookupIsForgotten) {
  InodeTable table;
  const InodeId file = table.Remember(kRootInode, "a", Item(7));
  ASSERT_EQ(table.Remember(kRootInode, "a", Item(7)), file);
  table.Forget(file, 1);
  EXPECT_EQ(table.Locate(file).path, "/a");
  table.Forget(file, 1);
  EXPECT_EQ(table.Locate(file).path, "");
  EXPECT_TRUE(table.Invalidate("a", Stale::kName).empty());
  EXPECT_NE(table.Remember(kRootInode, "a", Item(7)), file);
}

TEST(InodeTable, PathsFollowARenameAndWhatItReplacedKeepsOnlyItsHandle) {
  InodeTable table;
  const InodeId folder = table.Remember(kRootInode, "old", Item(1, S_IFDIR));
  const InodeId moved = table.Remember(folder, "temp", Item(2));
  const InodeId replaced = table.Remember(folder, "doc", Item(3));
  table.Opened(replaced, {.handle = 9, .attributes = Item(3)});
  table.Renamed(folder, "temp", folder, "doc");
  table.Renamed(kRootInode, "old", kRootInode, "New");

  EXPECT_EQ(table.Locate(moved).path, "/New/doc");
  EXPECT_EQ(table.Locate(replaced).path, "");
  EXPECT_EQ(table.Locate(replaced).handle, 9u);
  ASSERT_EQ(table.Invalidate("new/DOC", Stale::kContent).size(), 1u);
}

TEST(InodeTable, AFileThatTakesTheNameOfAnOpenOneGetsItsOwnPages) {
  InodeTable table;
  const InodeId old_file = table.Remember(kRootInode, "doc", Item(1));
  table.Opened(old_file, {.handle = 1, .attributes = Item(1)});
  EXPECT_FALSE(table.Opened(old_file, {.handle = 2, .attributes = Item(2)}));
  EXPECT_NE(table.Remember(kRootInode, "doc", Item(2)), old_file);
  EXPECT_EQ(table.Locate(old_file).handle, 1u);
}

TEST(InodeTable, AnOpenFileKeepsItsSizeWhenAnotherHasItsName) {
  InodeTable table;
  const InodeId id = table.Remember(kRootInode, "doc", Item(1, S_IFREG, 20));
  table.Opened(id, {.handle = 1, .attributes = Item(1, S_IFREG, 20)});
  const auto told = [&](struct stat attributes) {
    table.NoteAttributes(id, &attributes);
    return attributes.st_size;
  };
  EXPECT_EQ(told(Item(1, S_IFREG, 30)), 30);  // A log has grown.
  table.Wrote(id, 40);
  EXPECT_EQ(told(Item(2, S_IFREG, 10)), 40);
  EXPECT_EQ(table.ToldSize(id), 40);
  table.Closed(id, 1);
  EXPECT_EQ(told(Item(2, S_IFREG, 10)), 10);
}

TEST(InodeTable, AFileThatHasBecomeShorterIsLookedUpBeforeItsOpen) {
  InodeTable table;
  const InodeId id = table.Remember(kRootInode, "doc", Item(1, S_IFREG, 20));
  const OpenedFile shorter = {.handle = 2, .attributes = Item(1, S_IFREG, 10)};
  EXPECT_FALSE(table.Opened(id, shorter));
  // As a log is by the program that appends to it.
  ASSERT_TRUE(table.Opened(id, {.handle = 1, .attributes = Item(1, S_IFREG, 20)}));
  EXPECT_FALSE(table.Opened(id, shorter));
  EXPECT_EQ(table.Remember(kRootInode, "doc", shorter.attributes), id);
  EXPECT_TRUE(table.Opened(id, shorter));
}

TEST(InodeTable, PagesOutlastACloseOnlyWhileNothingCanHaveChanged) {
  InodeTable table;
  const InodeId id = table.Remember(kRootInode, "doc", Item(1));
  const auto open = [&](const struct stat& attributes, bool confirmed = true) {
    const InodeTable::KernelCopy copy = table.Opened(id, {1, attributes, confirmed}).value();
    table.Closed(id, 1);
    return copy;
  };
  open(Item(1));
  EXPECT_TRUE(open(Item(1)).pages_valid);
  EXPECT_FALSE(open(Item(1), /*confirmed=*/false).pages_valid);
  EXPECT_FALSE(open(Item(1, S_IFREG, 10)).attributes_valid);
  table.Invalidate("/doc", Stale::kContent);
  EXPECT_FALSE(open(Item(1)).pages_valid);
  EXPECT_TRUE(open(Item(1)).pages_valid);
  EXPECT_FALSE(open(Item(2)).pages_valid);
}

// A late notice about them makes the kernel miss the new end.
TEST(InodeTable, AWriteUnderAnotherSpellingIsToldOfThePagesOnlyWhileTheyAreInUse) {
  InodeTable table;
  const InodeId written = table.Remember(kRootInode, "doc", Item(1));
  const InodeId other = table.Remember(kRootInode, "DOC", Item(1));
  const auto told = [&] { return table.Written(written).at(0).what; };
  EXPECT_EQ(told(), Stale::kAttributes);
  table.Opened(other, {.handle = 1, .attributes = Item(1)});
  EXPECT_EQ(told(), Stale::kContent);
}

// Or its program would read the beginning of one version and the end of another.
TEST(InodeTable, NoOpenKeepsThePagesThatAnotherIsAboutToDrop) {
  InodeTable table;
  const InodeId id = table.Remember(kRootInode, "doc", Item(1));
  const auto keeps_pages = [&](Handle handle) {
    return table.Opened(id, {handle, Item(1), true}).value().pages_valid;
  };
  EXPECT_FALSE(keeps_pages(1));
  EXPECT_FALSE(keeps_pages(2));
  table.Used(id, 1);
  EXPECT_FALSE(keeps_pages(3));
  table.Used(id, 3);
  EXPECT_TRUE(keeps_pages(4));
  table.Invalidate("/doc", Stale::kContent);
  EXPECT_FALSE(keeps_pages(5));
  table.Invalidate("/doc", Stale::kContent);
  table.Used(id, 5);
  EXPECT_FALSE(keeps_pages(6));
}

}  // namespace
}  // namespace platform::tsfuse
