// The sequence, on a system that only takes notes.
#include <gmock/gmock.h>

#include <map>
#include <sstream>

#include "common/path.h"
#include "common/text.h"
#include "tests/support/support.h"
#include "uninstall/property_list.h"
#include "uninstall/stop.h"
#include "uninstall/tests/recorder.h"
#include "uninstall/uninstaller.h"

namespace uninstall {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

const Product &kTessara = Products()[0], &kPavonix = Products()[1];
const Outcome kFailure = {.error = "exit status 1"};
const std::string kMarkers = "/Library/Application Support/com.orvel.tsfuse/Products";
const std::string kSettings = "/home/Library/Application Support/Tessara3";

class Removal : public testing::Test {
 protected:
  // Nothing runs, and every other tool succeeds without a word.
  Removal() {
    tools_.answer = [this](const std::string& line) {
      for (const auto& [piece, outcome] : answers_) {
        if (line.find(piece) != line.npos) return outcome;
      }
      return line.starts_with("pgrep") ? kFailure : Outcome();
    };
  }

  // The calls, with what was printed between them after "> ".
  std::string Run(const Product& product, uid_t user = 501) {
    std::ostringstream out;
    std::string error;
    tools_.calls.clear();
    const auto note_output = [&] {
      for (const std::string& line : tokenize(out.str(), '\n')) {
        if (!line.empty()) tools_.calls += "> " + line + "\n";
      }
      out.str("");
    };
    struct InOrder final : runner {
      Outcome Run(const Command& command) override { return before(), tools->Run(command); }
      Outcome RunQuiet(const Command& command) override {
        return before(), tools->RunQuiet(command);
      }
      std::function<void()> before;
      Recorder* tools;
    } run;
    run.before = note_output;
    run.tools = &tools_;
    const auto remove = [&](const std::string& path) {
      return run.Run({"removeAll", path}).ok() ? std::error_code()
                                               : std::make_error_code(std::errc::io_error);
    };
    try {
      uninstaller{.p = product,
                  .home = "/home",
                  .user = "ann",
                  .euid = user,
                  .run = run,
                  .removeAll = remove,
                  .readDir = [this](const std::string& path) { return List(path); },
                  .exists = [this](const std::string& path) { return files_.contains(path); },
                  .isOwnFolder = [](const std::string& path) { return !path.ends_with("_jo_ann"); },
                  .readFile = [this](const std::string& path) { return Read(path); },
                  .sleep = [&](std::chrono::milliseconds time) { slept_ += time; },
                  .out = out,
                  .guiUserUIDs = [&] { return guiUserUIDs(run); },
                  .now = [] { return std::tm{9, 45, 13, 1, 4, 124, 0, 0, 0, 9 * 3600, "KST"}; },
                  .uid = user}
          .Run();
    } catch (const Stop& stop) {
      error = stop.what();
    }
    note_output();
    return tools_.calls + error;
  }

  std::optional<std::string> Read(const std::string& path) const {
    return files_.contains(path) ? std::optional(files_.at(path)) : std::nullopt;
  }
  Listing List(const std::string& given) const {
    const std::string folder = given.ends_with("/.") ? ParentPath(given) : given;
    if (files_.contains(folder)) return {.error = make_error_code(std::errc::not_a_directory)};
    Listing listing;
    for (const auto& [path, content] : files_) {
      const auto below = PathBelow(folder, path);
      if (!below) continue;
      const std::string name = tokenize(*below, '/').at(1);
      if (listing.names.empty() || listing.names.back() != name) listing.names.push_back(name);
    }
    if (listing.names.empty())
      listing.error = make_error_code(std::errc::no_such_file_or_directory);
    return listing;
  }

  std::map<std::string, Outcome> answers_;  // By a piece of the command.
  std::map<std::string, std::string> files_;
  std::chrono::milliseconds slept_{};
  Recorder tools_;
};

TEST_F(Removal, TheWholeSequenceOfBothProducts) {
  files_["/Library/Filesystems/tsfuse.fs"];
  answers_["Tessara.app/Contents/Info.plist"] = {" Tessara3\n"};
  for (const Product& product : Products()) {
    const std::string calls = Run(product), name = AsciiLower(product.App) + "_calls.txt";
    test::WriteFile(test::BuildPath("pictures/" + name), calls);  // To compare with, or to copy.
    EXPECT_EQ(calls, test::ReadFile(test::SourcePath("uninstall/tests/" + name)));
  }
}

TEST_F(Removal, NothingHappensAsRootOrWithoutThePassword) {
  EXPECT_EQ(Run(kTessara, 0),
            "Run this tool as the logged-in user, not as root. It asks for the administrator "
            "password when needed.");
  answers_["sudo -v"] = kFailure;
  EXPECT_EQ(Run(kTessara), "sudo -v\nadministrator password is required");
}

TEST_F(Removal, AVolumeThatStaysStopsItBeforeAnythingIsDeleted) {
  answers_["mount"] = {
      "/h/Tessara3/fskit/a.json on /Volumes/A (1) (tsfs, local)\n"
      "/h/Pavonix/fskit/b.json on /Volumes/B (pvxfs, local)\n"
      "C on /Volumes/C (tessara, local)\n"
      "host:/Tessara3/fskit/ on /Volumes/D (nfs, local)\n"};
  answers_["/Volumes/C"] = kFailure;
  const std::string calls = Run(kTessara);
  EXPECT_THAT(calls, EndsWith("중단: 볼륨이 남아 있다\nA Tessara drive is still mounted at "
                              "/Volumes/A (1), /Volumes/C. Eject it in Finder (or quit the app "
                              "using it), then run this tool again."));
  EXPECT_THAT(calls, HasSubstr("> force unmount FSKit volume: /Volumes/C\numount -f /Volumes/C\n"
                               "diskutil unmount force /Volumes/C\nmount\n"
                               "> WARNING: FSKit volume is still mounted: /Volumes/C\n"));
  EXPECT_THAT(calls, AllOf(Not(HasSubstr("force /Volumes/A")), Not(HasSubstr(" rm ")),
                           Not(HasSubstr("removeAll"))));
  EXPECT_EQ(slept_, std::chrono::seconds(20));
  EXPECT_THAT(Run(kPavonix), HasSubstr("still mounted at /Volumes/B. "));
}

TEST_F(Removal, AnotherUsersProgramsAreAskedFirstAndADriveGetsItsTime) {
  answers_["dscl"] = {"daemon 1\nme 501\nshe 502\naway 503\nodd one 504\n"};
  answers_["user/503"] = kFailure;
  answers_["Helpers/ts3svc( |$)"] = {"77\n"};
  const std::string calls = Run(kTessara), as_her = "sudo launchctl asuser 502 sudo -u #502 ";
  EXPECT_THAT(calls, HasSubstr(as_her + "/Applications/Tessara.app/Contents/MacOS/Tessara --quit"));
  EXPECT_THAT(calls, HasSubstr(as_her + "launchctl unload /Library/LaunchAgents/"
                                        "com.orvel.Tessara3.launcher.plist"));
  EXPECT_THAT(calls, Not(testing::ContainsRegex("asuser (1|501|503|504) ")));
  const std::string service = "/Applications/Tessara.app/Contents/Helpers/ts3svc";
  const std::string pattern = R"(-if ^/Applications/Tessara\.app/Contents/Helpers/ts3svc( |$))";
  EXPECT_THAT(calls, HasSubstr("> waiting up to 310 s while the drives save"));
  EXPECT_THAT(calls, HasSubstr("> force quit: " + service + "\npkill -9 " + pattern + "\npgrep " +
                               pattern + "\n> force quit as root (another user's process): " +
                               service + "\nsudo pkill -9 " + pattern + "\n"));
  EXPECT_EQ(slept_, std::chrono::seconds(310 + 1 + 3 + 1));
}

TEST_F(Removal, ADriveIsNeverKilled) {
  answers_["Helpers/ts3svc( |$)"] = answers_["Helpers/ts3svc -c "] = {"77\n"};
  EXPECT_THAT(Run(kTessara), AllOf(HasSubstr("still saving files"), Not(HasSubstr("pkill")),
                                   Not(HasSubstr("rm -rf"))));
}

TEST_F(Removal, FilesThatNoServerHasAreKeptAndNamed) {
  for (const char* name : {"/Recovered/Work/a.txt", "/drives.dat"}) files_[kSettings + name];
  files_[kSettings + "/cache_roots"] =
      "/big/ä\n/home/.Tessara3/_cache_/\n" + kSettings + "/cache\n";
  files_[kSettings + "/cache/Near/unsent/1.data"];
  for (const char* path :
       {"/home/.Tessara3/_cache_/Work/unsent/1.data", "/home/.Tessara3/_cache_/Idle/1",
        "/big/ä/Far/unsent/1.data", "/Volumes/Work_ann/docs/a.txt", "/Volumes/Work_bob/b.txt",
        "/Volumes/Work_jo_ann/b.txt"}) {
    files_[path];
  }
  const std::string calls = Run(kTessara);
  EXPECT_THAT(calls, AllOf(HasSubstr("removeAll " + kSettings + "/drives.dat\n"),
                           Not(HasSubstr("removeAll " + kSettings + "\n")),
                           Not(HasSubstr("removeAll " + kSettings + "/cache\n")),
                           Not(HasSubstr("removeAll " + kSettings + "/Recovered"))));
  EXPECT_THAT(calls, EndsWith("They are kept in:\n>     " + kSettings +
                              "/Recovered\n>     /home/.Tessara3/_cache_/Work/unsent\n"
                              ">     /big/ä/Far/unsent\n>     " +
                              kSettings + "/cache/Near/unsent\n>     /Volumes/Work_ann\n"));
}

TEST_F(Removal, WhatTheOtherProductNeedsStays) {
  const std::string label = "com.orvel.Tessara3.launchatlogin";
  files_["/Library/Filesystems/tsfuse.fs"];
  files_[kPavonix.path()];
  std::string& login_item = files_["/home/Library/LaunchAgents/" + label + ".plist"];
  login_item = "<key>ProgramArguments</key><array><string>/applications/pavonix.app/x</string>";
  EXPECT_THAT(Run(kTessara),
              AllOf(HasSubstr("> keep tsfuse: /Applications/Pavonix.app is still installed\n"),
                    Not(HasSubstr(label)), Not(HasSubstr("sudo open")), EndsWith("끝\n")));
  EXPECT_THAT(Run(kPavonix), HasSubstr("bootout gui/501/" + label));
  replace_all(login_item, ".app/", ".app2/");
  EXPECT_THAT(Run(kPavonix), Not(HasSubstr(label)));

  for (const char* marker : {"/Quillon", "/Zed"}) files_[kMarkers + marker];
  EXPECT_THAT(Run(kPavonix),
              AllOf(HasSubstr("keep tsfuse: another product's marker " + kMarkers + "/Zed remains"),
                    Not(HasSubstr("sudo open"))));
  files_[kMarkers];
  EXPECT_THAT(Run(kPavonix), HasSubstr("keep tsfuse: cannot read " + kMarkers + ": Not a dir"));
}

TEST_F(Removal, FailingToolsAreToldAndPassedOver) {
  answers_["Info.plist"] = {"../evil\n"};
  answers_["SCRIPT sh /Library/Logs/Tessara3"] = kFailure;
  answers_["--remove //Tessara.app/Contents/MacOS/Tessara3"] = {" no\n such  rule ",
                                                                "exit status 2"};
  answers_["/home/Library/Logs"] = kFailure;
  answers_["defaults read"] = {"{}"};
  const std::string calls = Run(kTessara);
  for (const char* piece :
       {"옛 설치 기록 /Library/Logs/Tessara3/install.log 를 옮기지 못했다 -- 그대로 둔다 (exit "
        "status 1)",
        "시작 (Tessara, 실행 파일 Tessara)\n", "/Tessara3: 실패(exit status 2) · no such rule\n",
        "sudo rm -rf /home/Library/Logs/Tessara3\n> WARNING: could not remove /home/Library/Logs",
        "> settings of com.orvel.Tessara are still cached -- restarting cfprefsd\n"
        "quiet killall cfprefsd\nremoveAll"}) {
    EXPECT_THAT(calls, HasSubstr(piece));
  }
}

TEST(PropertyList, TheFirstProgramArgumentIsFoundInSloppyXml) {
  const std::string key = "<key> ProgramArguments </key>";
  const std::pair<std::string, const char*> cases[] = {
      {"<?xml?><!DOCTYPE plist><dict><key>Label</key><string>a</string>" + key +
           "\n<array>\n<!-- <string>no</string> --><string> /a&amp;b&odd; </string><string>c<",
       "/a&b&odd;"},
      {key + "<array><string/> <string kind='x'><![CDATA[/a<b]]></string>", "/a<b"},
      {key + "<key>Other</key><array><string>/a</string>", "none"},
      {key + "<string>/a</string>", "none"},
      {key + "<array><string", "none"},
      {"<><", "none"}};
  for (const auto& [xml, program] : cases) {
    EXPECT_EQ(programArgumentsFirst(xml).value_or("none"), program) << xml;
  }
}

}  // namespace
}  // namespace uninstall
