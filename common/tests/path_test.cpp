#include "common/path.h"

#include <gmock/gmock.h>

namespace {

TEST(Path, Slashes) {
  EXPECT_EQ(remove_head_slashes("/\\a/"), "a/");
  EXPECT_EQ(remove_tail_slashes("/a/\\"), "/a");
  EXPECT_EQ(remove_tail_slashes("//"), "//");
  EXPECT_EQ(remove_duplicated_slashes("//a///b/"), "/a/b/");
  EXPECT_EQ(JoinPath(ParentPath("/a"), get_file_name("/x/b")), "/b");
}

TEST(Path, SplitsOffTheContainerAlsoInPlace) {
  std::string container, path = "/box/a/b/";
  split_container_name(path, container, path);
  EXPECT_EQ(container, "box");
  EXPECT_EQ(path, "a/b/");
  split_container_name("other", container, path);
  EXPECT_EQ(container + "|" + path, "other|");
}

TEST(Path, MimeTypeByExtension) {
  EXPECT_EQ(get_mime_type_from_ext("a.b.JPG"), "image/jpeg");
  EXPECT_EQ(get_mime_type_from_ext("jpg"), "application/octet-stream");
}

TEST(Path, Wildcards) {
  const struct {
    const char *pattern, *name;
    bool matches;
  } cases[] = {{"~$*.DOC?", "~$Bericht.docx", true},
               {"*.tmp", "a.tmp.x", false},
               {"?", "ä", true},
               {"??", "ä", false},
               {"*", "", true},
               {"", "a", false},
               {"<.c", "a.b.c", true},
               {"<", "a.b", false},
               {"a>>.c", "ab.c", true},
               {"a\"", "a", true},
               {"a\"b", "a.b", true}};
  for (const auto& [pattern, name, matches] : cases) {
    EXPECT_EQ(IsNameInExpressionA(pattern, name, true), matches) << pattern << " " << name;
  }
  EXPECT_FALSE(IsNameInExpressionA("A", "a", false));
  EXPECT_FALSE(IsNameInExpressionA("*a*a*a*a*a*a*a*a*a*a*b", std::string(255, 'a'), false));
}

TEST(PathBelow, TheRootEndsAtASlashOrAtTheEnd) {
  EXPECT_EQ(PathBelow("/Docs", "/Docs/a.txt"), "/a.txt");
  EXPECT_EQ(PathBelow("/Docs/", "/Docs"), "");
  EXPECT_EQ(PathBelow("/", "/Docs"), "/Docs");
  EXPECT_EQ(PathBelow("/Docs", "/Docs2/a.txt"), std::nullopt);
  EXPECT_EQ(PathBelow("/Docs", "/Do"), std::nullopt);
}

TEST(Path, ARemoteNameBecomesOneLocalComponent) {
  const std::string stem(250, 'n');
  const std::pair<std::string, std::string> cases[] = {
      {"a\\b: c.txt", "a\\b: c.txt"},  {"../../x", ".._.._x"},          {"..", "__"}, {"", "_"},
      {std::string("a\0b", 3), "a_b"}, {stem + "öö.txt", stem + ".txt"}};
  for (const auto& [remote, local] : cases) EXPECT_EQ(CleanLocalName(remote), local);
}

}  // namespace
