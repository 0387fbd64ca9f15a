#include "filesystem/base/server_traits.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>

TEST(ServerTraits, NamesThatTheServerRefusesAreKnownBefore) {
  const ServerTraits free = {}, ftp = {.refuses_control_characters = true},
                     limited = {.limits_names = true}, windows = {.has_windows_names = true};
  const std::string step(250, 'a'), deep = "/box/" + step + "/" + step + "/" + step + "/" + step;
  const struct {
    std::string path;
    int ftp, limited, windows = 0;
  } cases[] = {{"/a\nb", -EINVAL, -EINVAL, -EINVAL},
               {"/a\x7F", 0, -EINVAL},
               {"/a\nb/c", 0, 0},
               {"/a?", 0, 0, -EINVAL},
               {"/ a", 0, 0, -EINVAL},
               {"/a ", 0, 0, -EINVAL},
               {"/a.", 0, 0, -EINVAL},
               {"/a?/b c", 0, 0, 0},
               {"/box/" + step, 0, 0},
               {"/box/" + step + "a", 0, -ENAMETOOLONG},
               {deep + "/" + std::string(20, 'a'), 0, 0},
               {deep + "/" + std::string(21, 'a'), 0, -ENAMETOOLONG}};
  for (const auto& c : cases) {
    EXPECT_EQ(free.CheckNewPath(c.path), 0);
    EXPECT_EQ(ftp.CheckNewPath(c.path), c.ftp) << c.path;
    EXPECT_EQ(limited.CheckNewPath(c.path), c.limited) << c.path;
    EXPECT_EQ(windows.CheckNewPath(c.path), c.windows) << c.path;
  }
}
