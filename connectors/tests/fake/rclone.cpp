#include "connectors/tests/fake/rclone.h"

#include <gtest/gtest.h>

namespace fake {

Rclone::Rclone(Service& service, const std::string& settings)
    : service_(service), proxy_(service.port()) {
  const Value token = Object({{"access_token", service.access_token()},
                              {"refresh_token", service.refresh_token()},
                              {"token_type", "Bearer"},
                              {"expiry", "2100-01-01T00:00:00Z"}});
  test::WriteFile(files_ / "rclone.conf",
                  "[remote]\n" + settings + "\ntoken = " + ToText(token) + "\n");
}

platform::ToolResult Rclone::Run(const std::string& arguments) const {
  return test::Shell("cd " + files_.path() + "; HTTPS_PROXY=" + proxy_.url() +
                     " rclone --config rclone.conf --no-check-certificate --retries 1"
                     " --low-level-retries 1 --quiet " +
                     arguments);
}

void Rclone::ExpectEverydayWork(const std::string& folder) const {
  const auto run = [this](const std::string& arguments) {
    const platform::ToolResult result = Run(arguments);
    EXPECT_EQ(result.status, 0) << "rclone " << arguments << "\n" << result.output;
    return result.output;
  };
  Tree& tree = service_.tree();
  const std::string remote = "remote:" + folder;
  const std::string content = test::RandomBytes(300'000);
  service_.SetPageSize(2);

  test::WriteFile(files_ / "in/a b+ä.bin", content);
  test::WriteFile(files_ / "in/note.txt", "first");
  test::WriteFile(files_ / "in/sub/deep.txt", "deep");
  run("copy in " + remote + "work");
  EXPECT_TRUE(tree.ContentOf(folder + "work/a b+ä.bin") == content);
  EXPECT_EQ(run("lsf -R " + remote + "work | LC_ALL=C sort"),
            "a b+ä.bin\nnote.txt\nsub/\nsub/deep.txt\n");

  test::WriteFile(files_ / "in/note.txt", "second version");
  run("copyto in/note.txt " + remote + "work/note.txt");
  EXPECT_EQ(run("cat " + remote + "work/note.txt"), "second version");
  EXPECT_EQ(run("cat --offset 7 --count 4 " + remote + "work/note.txt"), "vers");

  run("moveto " + remote + "work/note.txt " + remote + "work/sub/moved.txt");
  run("moveto " + remote + "work/sub " + remote + "work/renamed");
  EXPECT_EQ(tree.ContentOf(folder + "work/renamed/moved.txt"), "second version");
  EXPECT_FALSE(tree.Find(folder + "work/note.txt"));

  run("deletefile " + remote + "work/renamed/deep.txt");
  EXPECT_FALSE(tree.Find(folder + "work/renamed/deep.txt"));
  run("purge " + remote + "work");
  EXPECT_FALSE(tree.Find(folder + "work/renamed/moved.txt"));
}

}  // namespace fake
