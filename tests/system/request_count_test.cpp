// What everyday work costs in requests, from the program down to a real server. Unlike a time, this
// does not depend on the machine, and a request too many slows everything down at a distance.
#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "connectors/webdav/tests/apache_storage.h"
#include "tests/system/service.h"

namespace test {
namespace {

using Counts = std::map<std::string, int>;

class RequestCount : public testing::Test {
 protected:
  // However slow the machine is, nothing that was listed grows old.
  RequestCount() { SetSetting("FILESYSTEM", "fetch_list_sync", "600000", "tsfs.ini"); }

  // By method, since the last call.
  Counts TakeRequests() {
    Counts counts;
    std::istringstream lines(ReadFile(server_.state() / "access.log").substr(log_position_));
    for (std::string line; std::getline(lines, line) && !lines.eof();) {
      log_position_ += line.size() + 1;
      ++counts[line.substr(0, line.find(' '))];
    }
    return counts;
  }

  // A request is logged only after its answer, and some run behind the program's back. One too
  // many that comes late counts for the next work.
  void ExpectCost(const std::string& work, const Counts& expected) {
    const platform::ToolResult done = Shell("cd " + drive_.path() + "; " + work);
    ASSERT_EQ(done.status, 0) << work << ": " << done.output;
    Counts counts;
    static_cast<void>(Eventually([&] {
      for (const auto& [method, count] : TakeRequests()) counts[method] += count;
      return counts == expected;
    }));
    ASSERT_EQ(counts, expected) << work;
  }

  Server server_{ServerKind::kApache};
  Service service_;
  const Drive drive_{"Counted", WebDavDrive(server_.Url("http"))};
  size_t log_position_ = 0;
};

TEST_F(RequestCount, NothingIsAskedTwice) {
  // A file as young as a second may change again unseen, which costs a look more.
  ASSERT_EQ(Shell("cd " + server_.folder().string() +
                  "; mkdir -p list tree/{1..30}; echo x | tee tree/{1..30}/file;"
                  "for i in {1..50}; do echo $i > list/$i; done;"
                  "touch -d '1 hour ago' tree/*/file list/*")
                .status,
            0);
  SetSetting("FILESYSTEM", "fetch_file_info", "600000", "tsfs.ini");
  service_.Mount(drive_);

  // The sign-in's challenge and answer, the question for the quota, and the root, which is listed
  // at the mount.
  ExpectCost("df .; ls", {{"PROPFIND", 4}});
  ExpectCost("ls -l list; ls -l list; ! ls list/missing", {{"PROPFIND", 1}});
  ExpectCost("ls -lR tree", {{"PROPFIND", 31}});
  ExpectCost("cat list/*; cat list/*", {{"GET", 50}});
  // The first new file finds out whether the server spares others' of its name.
  ExpectCost("echo first > first", {{"PUT", 2}, {"PROPFIND", 2}});
  // Each change but a delete is read back once.
  ExpectCost("cp -r list copy", {{"MKCOL", 1}, {"PUT", 50}, {"PROPFIND", 51}});
  // A folder's new name is looked up first, and a folder is listed afresh before it goes.
  ExpectCost("cat copy/*; mv tree moved", {{"MOVE", 1}, {"PROPFIND", 2}});
  // So is a file's, free or taken.
  ExpectCost("mv copy/1 copy/one", {{"MOVE", 1}, {"PROPFIND", 2}});
  ExpectCost("mv copy/2 copy/3", {{"MOVE", 1}, {"PROPFIND", 2}});
  // The first upload over a file finds out whether the server compares versions. That takes time,
  // so the drive looks again whose the file is.
  ExpectCost("echo first > copy/4", {{"PUT", 2}, {"PROPFIND", 4}});
  // A file that was never read is fetched for its first change, and seen to be still the same.
  ExpectCost("echo more >> moved/1/file", {{"GET", 1}, {"PUT", 1}, {"PROPFIND", 2}});
  // No listing tells which version an upload may replace.
  ExpectCost("echo other > moved/2/file", {{"PUT", 1}, {"PROPFIND", 2}});
  ExpectCost("rm -r list", {{"DELETE", 51}, {"PROPFIND", 1}});
  service_.Unmount(drive_);
  EXPECT_EQ(TakeRequests(), Counts());
}

TEST_F(RequestCount, AnOpenOfAnOldRecordCostsOneLookUp) {
  ASSERT_EQ(
      Shell("cd " + server_.folder().string() + "; for i in {1..20}; do echo $i > $i; done").status,
      0);
  SetSetting("FILESYSTEM", "fetch_file_info", "1000", "tsfs.ini");
  service_.Mount(drive_);
  ExpectCost("df .; ls", {{"PROPFIND", 4}});
  ExpectCost("sleep 1.1; cat *", {{"GET", 20}, {"PROPFIND", 20}});
  ExpectCost("sleep 1.1; cat *", {{"PROPFIND", 20}});
}

TEST_F(RequestCount, ANewDotNameIsLookedUpUntilAListingHasShownOne) {
  ASSERT_EQ(Shell("cd " + server_.folder().string() + "; mkdir dots; : > dots/.a").status, 0);
  service_.Mount(drive_);
  ExpectCost("df .; ls", {{"PROPFIND", 4}});
  ExpectCost("echo x > .one", {{"PUT", 2}, {"PROPFIND", 3}});  // The drive's first new file.
  ExpectCost("ls dots", {{"PROPFIND", 1}});
  ExpectCost("echo x > .two", {{"PUT", 1}, {"PROPFIND", 1}});
}

}  // namespace
}  // namespace test
