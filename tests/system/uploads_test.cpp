// Every change reaches a real server, or the user's hands, whatever happens to the mount.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <future>
#include <random>
#include <set>
#include <thread>

#include "common/files.h"
#include "common/places.h"
#include "connectors/ftp/tests/ftp_storage.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "platform/disk.h"
#include "platform/unique_fd.h"
#include "tests/servers/fault_proxy.h"
#include "tests/system/service.h"

namespace test {
namespace {

constexpr int kUploadsOutstanding = -11;

enum class Protocol { WebDav, Sftp, Ftp };

void PrintTo(Protocol protocol, std::ostream* out) {
  *out << (protocol == Protocol::WebDav ? "WebDav" : protocol == Protocol::Sftp ? "Sftp" : "Ftp");
}

class RealUploads : public testing::TestWithParam<Protocol> {
 protected:
  RealUploads() {
    // Every open for writing asks the server first, and nothing waits for long.
    WriteFile(settings_ / "tsfs.ini",
              "[FILESYSTEM]\nfetch_file_info=0\nupload_retry_backoff=200\nupload_retry_count=5\n"
              "upload_cancel_timeout=1000\n");
    setenv("TS_TSFS_INI", (settings_ / "tsfs.ini").c_str(), 1);
    service.emplace();
    if (GetParam() == Protocol::WebDav) {
      auto apache = std::make_unique<ApacheStorage>();
      served_ = apache->folder();
      storage = std::move(apache);
      return;
    }
    std::unique_ptr<ServerStorage> server = std::make_unique<FtpStorage>();
    if (GetParam() == Protocol::Sftp) server = std::make_unique<SftpStorage>();
    served_ = server->OnDisk("");
    storage = std::move(server);
  }

  Drive Mount() { return service->Mount(Drive("Work", storage->Drive())); }
  std::string OnServer(const std::string& name) const { return served_ + "/" + name; }
  std::string Sh(const std::string& folder, const std::string& command) const {
    const platform::ToolResult result = Shell("cd '" + folder + "'\n" + command);
    EXPECT_EQ(result.status, 0) << command << "\n" << result.output;
    return result.output;
  }
  bool IsKept(const std::string& name, const std::string& content) const {
    return KeptCopies(name) == std::vector{content};
  }

  std::unique_ptr<Storage> storage;
  std::optional<Service> service;

 private:
  const TempDir settings_;
  std::string served_;
};
INSTANTIATE_TEST_SUITE_P(, RealUploads,
                         testing::Values(Protocol::WebDav, Protocol::Sftp, Protocol::Ftp),
                         testing::PrintToStringParamName());

std::string Repeated(const std::string& text, int times) {
  std::string repeated;
  while (times-- > 0) repeated += text;
  return repeated;
}

TEST_P(RealUploads, WhatOthersDidSinceTheListingIsNotOverwritten) {
  Sh(OnServer(""), "printf 'one ' > log; mkdir mine; echo mine > mine/a; chmod -R a+rwX *");
  const Drive drive = Mount();
  Sh(drive / "", "ls");
  Sh(OnServer(""), "printf 'two ' >> log; mkdir photos; echo theirs > photos/b; chmod -R a+rwX *");

  Sh(drive / "", "printf three >> log; ! mv -T mine photos");
  EXPECT_TRUE(Eventually([&] { return ReadFile(OnServer("log")) == "one two three"; }));
  EXPECT_EQ(Sh(OnServer(""), "cat mine/a photos/b"), "mine\ntheirs\n");
}

TEST_P(RealUploads, ASaveOfEqualSizeInTheSameMinuteIsSeenAndAnUnchangedFileReadsOn) {
  const std::string large = RandomBytes(8 << 20);
  WriteFile(OnServer("old"), large);
  Sh(OnServer(""),
     "printf first > a; touch -d '12:00:10 yesterday' a; touch -d '2001-02-03 04:05:06' old; chmod "
     "a+rw *");
  const Drive drive = Mount();
  EXPECT_EQ(Sh(drive.path(), "cat a"), "first");
  const platform::UniqueFd reader(open((drive / "old").c_str(), O_RDONLY | O_CLOEXEC));
  char byte;
  EXPECT_EQ(pread(reader.get(), &byte, 1, 0), 1);

  Sh(OnServer(""), "printf other > a; touch -d '12:00:40 yesterday' a");
  const JsonObject path = JsonOf({{"path", drive / "a"}});
  ASSERT_EQ(service->Ask(JsonOf({{"cmd", "exists_path"}, {"data", path}})), 0);  // Lists again.
  EXPECT_EQ(Sh(drive.path(), "cat a; printf ' mine' >> a"), "other");
  EXPECT_EQ(pread(reader.get(), &byte, 1, 6 << 20), 1);
  EXPECT_TRUE(Eventually([&] { return ReadFile(OnServer("a")) == "other mine"; }));
}

TEST_P(RealUploads, OurOwnUploadsAreNotTakenForSomebodyElses) {
  const Drive drive = Mount();
  for (int i = 0; i < 8; ++i) {
    const std::string path = drive / std::to_string(i);
    WriteFile(path, "content");
    const platform::UniqueFd reader(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    service->AwaitUpload(path);
    EXPECT_EQ(Sh(drive.path(), "cat " + std::to_string(i)), "content");
    char byte;
    ASSERT_EQ(posix_fadvise(reader.get(), 0, 0, POSIX_FADV_DONTNEED), 0);
    EXPECT_EQ(pread(reader.get(), &byte, 1, 0), 1) << i;
  }
}

TEST_P(RealUploads, WhatWasSavedWhileTheServerWasAwayGoesOutOnceItIsBack) {
  Sh(OnServer(""), "for i in {1..8}; do echo old > old$i; done; chmod a+rw *");
  const Drive drive = Mount();
  Sh(drive.path(), "cat *");
  storage->Stop();
  Sh(drive.path(), "for i in old{1..8} new{1..8}; do echo mine > $i; done");
  std::this_thread::sleep_for(std::chrono::seconds(12));  // All attempts have been made.
  storage->Start();
  EXPECT_TRUE(Eventually([&] {
    return Shell("cd '" + OnServer("") + "' && cat *").output == Repeated("mine\n", 16);
  })) << Sh(OnServer(""), "grep . *");
}

TEST_P(RealUploads, AFileIsNotMovedOverAColleaguesNewFolder) {
  Sh(OnServer(""), "echo mine > draft; chmod a+rw draft");
  const Drive drive = Mount();
  Sh(drive.path(), "ls");
  Sh(OnServer(""), "mkdir report; echo theirs > report/a; chmod -R a+rwX report");
  Sh(drive.path(), "! mv -T draft report");
  service->Unmount(drive);
  EXPECT_EQ(Sh(OnServer(""), "cat draft report/a"), "mine\ntheirs\n");
}

TEST_P(RealUploads, EditsOfFilesNeverReadLeaveTheRestAsItWas) {
  std::string large = RandomBytes(5 << 20);
  WriteFile(OnServer("large"), large);
  WriteFile(OnServer("log"), "first\n");
  WriteFile(OnServer("doc"), "old");
  const Drive drive = Mount();
  Sh(drive.path(),
     "printf 0123456789 | dd of=large bs=1M seek=3 conv=notrunc status=none\n"
     "echo second >> log; echo third >> log\n"
     "printf draft > doc.new; mv doc.new doc; printf final > doc.tmp; mv doc.tmp doc\n"
     "head -c 3M /dev/zero > gone; rm gone; : > empty");
  service->Unmount(drive);
  EXPECT_TRUE(ReadFile(OnServer("large")) == large.replace(3 << 20, 10, "0123456789"));
  EXPECT_EQ(Sh(OnServer(""), "ls; cat log doc empty"),
            "doc\nempty\nlarge\nlog\nfirst\nsecond\nthird\nfinal");
}

TEST_P(RealUploads, AKillDuringAnOverwriteLeavesTheNewContentInTheKeepFolder) {
  const std::string content = RandomBytes(24 << 20);  // More than the sockets hold.
  WriteFile(OnServer("doc"), "old");
  const Drive drive = Mount();
  platform::UniqueFd file(open((drive / "doc").c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
  ASSERT_EQ(platform::WriteAt(file.get(), content.data(), content.size(), 0), 0);
  storage->Freeze();
  file.reset();
  service->AwaitFsEvent(JsonOf({{"method", "upload"}, {"path", drive / "doc"}}));
  kill(drive.Child(), SIGKILL);
  ASSERT_TRUE(Eventually([&] { return !drive.IsMounted(); }));
  storage->Thaw();

  const Drive again("Work", storage->Drive());
  ASSERT_TRUE(Eventually([&] { return service->Connect(again) == 0; }));
  EXPECT_TRUE(Eventually([&] { return IsKept("doc", content); }));
  if (GetParam() == Protocol::WebDav) {
    EXPECT_EQ(ReadFile(again / "doc"), "old");
  }
}

TEST_P(RealUploads, ADisconnectIsRefusedOrKeepsWhatAFrozenServerHasNotTaken) {
  const Drive drive = Mount();
  Sh(drive.path(), "mkdir sub");
  storage->Freeze();
  for (unsigned i = 0; i < 6; ++i)
    WriteFile(drive / "sub/" + std::to_string(i), RandomBytes(1 << 20, i));
  EXPECT_EQ(service->Disconnect(drive), kUploadsOutstanding);
  EXPECT_TRUE(drive.IsMounted());

  std::jthread thaw([&] {
    EXPECT_TRUE(Eventually([&] { return !KeptCopies("5").empty(); }));
    storage->Thaw();  // Or the unmount would wait for its look at what the cut uploads have left.
  });
  EXPECT_EQ(service->Disconnect(drive, true), 0);
  for (unsigned i = 0; i < 6; ++i) {
    EXPECT_TRUE(Eventually([&] { return IsKept(std::to_string(i), RandomBytes(1 << 20, i)); }))
        << i;
  }
}

TEST_P(RealUploads, AForcedUnmountLeavesNoCutNewFileUnderItsName) {
  const std::string content = RandomBytes(96 << 20);
  const Drive drive = Mount();
  WriteFile(drive / "new", content);
  ASSERT_TRUE(Eventually([&] { return !std::filesystem::is_empty(OnServer("")); }));
  EXPECT_EQ(service->Disconnect(drive, true), 0);
  ASSERT_TRUE(Eventually([&] { return drive.Children().empty(); }));
  // The upload may have been quicker.
  EXPECT_TRUE(Exists(OnServer("new")) ? ReadFile(OnServer("new")) == content
                                      : IsKept("new", content));
}

TEST_P(RealUploads, UploadsGoOnAfterAnEjectAndARestartOfTheServer) {
  const Drive drive = Mount();
  Sh(drive.path(), "mkdir sub");
  storage->Stop();
  Sh(drive.path(), "for i in 1 2 3 4 5; do echo $i > $i; echo $i > sub/$i; done");
  ASSERT_TRUE(Eventually([&] { return Shell("umount '" + drive.path() + "'").status == 0; }));
  storage->Start();
  service->AwaitFsEvent(JsonOf({{"method", "disconnected"}, {"state", "by_finder"}}));
  for (const std::string name : {"1", "2", "3", "4", "5"}) {
    // A connector may take a refused connection for a failure that no retry mends.
    const int arrived = Exists(OnServer(name)) + Exists(OnServer("sub/" + name));
    EXPECT_EQ(arrived + KeptCopies(name).size(), 2u) << name;
  }
}

TEST_P(RealUploads, ARetryAfterAnOutageSparesWhatAColleagueHasSavedMeanwhile) {
  Sh(OnServer(""), "echo old > theirs; echo old > mine; chmod a+rw *");
  const Drive drive = Mount();
  Sh(drive.path(), "cat *");
  std::map<std::string, platform::UniqueFd> files;
  for (const std::string name : {"theirs", "mine", "their new one", "my new one"}) {
    files[name] = platform::UniqueFd(
        open((drive / name).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    EXPECT_EQ(platform::WriteAt(files[name].get(), name.data(), name.size(), 0), 0) << name;
  }
  storage->Stop();
  const auto await_failure = [&](const std::string& path) {
    return service->AwaitFsEvent(JsonOf({{"method", "error"}, {"op", "upload"}, {"path", path}}));
  };
  for (auto& [name, file] : files) file.reset();
  std::map<std::string, JsonObject> failures;
  for (auto& [name, file] : files) failures[name] = await_failure(drive / name);
  storage->Start();
  Sh(OnServer(""),
     "echo colleague | tee theirs > 'their new one'; chmod a+rw *; touch -d '1 hour' their*");
  for (auto& [name, failure] : failures) {
    failure.Insert("cmd", "retry");
    EXPECT_EQ(service->Ask(JsonOf({{"cmd", "upload_api_command"}, {"data", failure}})), 0);
    if (name.starts_with("m")) {
      EXPECT_TRUE(Eventually([&] { return ReadWholeFile(OnServer(name)) == name; })) << name;
      continue;
    }
    EXPECT_EQ(await_failure(drive / name).NumberAt("aerror"), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(ReadFile(OnServer(name)), "colleague\n");
    EXPECT_EQ(ReadFile(drive / name), name);
  }
}

// True when the program has been told that all is written.
bool WriteAndClose(const std::string& path, const std::string& content) {
  platform::UniqueFd file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
  return file && platform::WriteAt(file.get(), content.data(), content.size(), 0) == 0 &&
         close(file.release()) == 0;
}

// Saves documents, directly or as editors do, until the drive fails. Gives the last content that
// was confirmed for each, but for the one that it was about to replace.
std::map<std::string, std::string> SaveUntilFailure(const std::string& folder, unsigned seed) {
  std::mt19937 random(seed);
  std::map<std::string, std::string> saved;
  while (true) {
    const std::string path = folder + "/doc" + std::to_string(random() % 12);
    const std::string content = RandomBytes(16 + random() % 200'000, random());
    const std::string written = random() % 2 ? path : path + ".new";
    saved.erase(path);
    if (!WriteAndClose(written, content)) return saved;
    if (written != path && rename(written.c_str(), path.c_str()) != 0) return saved;
    saved[path] = content;
  }
}

std::set<std::string> ContentsBelow(const std::string& folder) {
  std::set<std::string> contents;
  std::error_code missing;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, missing)) {
    contents.insert(ReadWholeFile(entry.path()).value_or(""));
  }
  return contents;
}

TEST_P(RealUploads, AKillAtAnyMomentLosesNoClosedFile) {
  const Drive drive = Mount();
  size_t checked = 0;
  for (int round = 0; round < 12; ++round) {
    const std::string folder = "round" + std::to_string(round);
    const pid_t child = drive.Child();
    ASSERT_TRUE(CreateDirectoryRecursively(drive / folder));
    auto saving = std::async(std::launch::async, SaveUntilFailure, drive / folder, round);
    saving.wait_for(std::chrono::milliseconds(20 + 37 * round));
    kill(child, SIGKILL);
    const auto saved = saving.get();
    ASSERT_TRUE(Eventually([&] { return service->Connect(drive) == 0; }));

    for (const auto& [path, content] : saved) {
      EXPECT_TRUE(Eventually([&] {
        return ContentsBelow(OnServer(folder)).contains(content) ||
               ContentsBelow(GetSettingsPath("Recovered")).contains(content);
      })) << path;
    }
    checked += saved.size();
  }
  EXPECT_GT(checked, 0u);
}

TEST_P(RealUploads, FilesDeletedJustBeforeADisconnectStayDeleted) {
  Sh(OnServer(""), "touch $(seq 200)");
  const Drive drive = Mount();
  Sh(drive.path(), "rm *");
  EXPECT_EQ(service->Disconnect(drive, true), 0);
  ASSERT_TRUE(Eventually([&] { return drive.Children().empty(); }));
  EXPECT_EQ(Sh(OnServer(""), "ls"), "");
}

TEST(LimitedServer, OneFtpSessionServesReadersAndWriters) {
  FtpStorage storage(ServerKind::kVsftpd, {{"CLIENTS", "1"}});
  const std::string content = RandomBytes(4 << 20);
  WriteFile(storage.OnDisk("/large"), content);
  Service service;
  const Drive drive("Work", storage.Drive());
  // The server may still count the connection that found it listening.
  ASSERT_TRUE(Eventually([&] { return service.Connect(drive) == 0; }));
  // Each range that is broken off costs its session, the one of the sign-in first.
  EXPECT_TRUE(ReadFile(drive / "large") == content);
  WriteFile(drive / "new", "work");
  service.Unmount(drive);
  EXPECT_EQ(ReadFile(storage.OnDisk("/new")), "work");
}

TEST(PrivateFiles, StayPrivateOverSftpHoweverTheyAreSaved) {
  SftpStorage storage;
  const std::string served = "cd " + storage.OnDisk("") + "; ";
  ASSERT_EQ(Shell(served + "echo old | tee a b c; chmod 600 a b c").status, 0);
  Service service;
  const Drive drive = service.Mount(Drive("Work", storage.Drive()));
  WriteFile(drive / "a.new", "new\n");
  service.AwaitUpload(drive / "a.new");
  const platform::ToolResult saved = Shell("set -e; cd " + drive.path() + R"(
      mv a.new a
      sed -i s/old/new/ b
      mv c c~; echo new > c; rm c~)");
  EXPECT_EQ(saved.status, 0) << saved.output;
  service.Unmount(drive);
  EXPECT_EQ(Shell(served + "cat *; stat -c %a *").output, "new\nnew\nnew\n600\n600\n600\n");
}

TEST(UnlistedNames, ADotFileOnNginxIsNeverOverwrittenUnseen) {
  const Server server(ServerKind::kNginx);
  const std::string served = server.folder() / "p";
  ASSERT_EQ(Shell("mkdir -p " + served + "/.git; cd " + served +
                  "; echo old | tee .env .kept .gone .git/HEAD; chmod -R a+rwX .")
                .status,
            0);
  Service service;
  const Drive drive = service.Mount(Drive("Work", WebDavDrive(server.Url("http"))));

  const platform::ToolResult done = Shell("set -e; cd " + drive / "p" + R"(
      echo new >> .env
      if (set -o noclobber; echo new > .kept) 2> /dev/null; then exit 1; fi
      : >> .gone; rm .gone; echo new >> .gone
      mkdir -p .git; cat .git/HEAD
      echo new >> .fresh)");
  ASSERT_EQ(done.status, 0) << done.output;
  EXPECT_EQ(done.output, "old\n");
  EXPECT_TRUE(Eventually([&] {
    return Shell("cd " + served + "; cat .env .kept .gone .fresh").output ==
           "old\nnew\n"
           "old\n"
           "new\n"
           "new\n";
  })) << Shell("cd " + served + "; head .[a-z]*").output;
}

// Which copies a file that moves to another folder, and everything with a folder.
TEST(SabreDavDrive, AMoveToAnotherFolderMakesNobodyElsesFile) {
  const Server server(ServerKind::kSabreDav);
  const std::string served = server.folder();
  Shell("cd '" + served + "'; mkdir to folder; touch -d yesterday a b folder/c; chmod -R a+rwX .");
  Service service;
  const Drive drive =
      service.Mount(Drive("Work", WebDavDrive(server.Url("http") + "/dav/files/peer")));
  const auto result = Shell("set -e; cd '" + drive.path() + R"('
    for i in a b folder/c; do echo mine > $i; done; cat a b folder/c; ls -l to; sleep 2
    mv a b folder to; sleep 7; ls -l to to/folder; sleep 4
    rm to/a; echo next > next; mv next to/b; rm -r to/folder; cat to/b)");
  EXPECT_EQ(result.status, 0) << result.output;
  service.Unmount(drive);
  EXPECT_EQ(Shell("cd '" + served + "'; find . -type f; cat to/b").output, "./to/b\nnext\n");
}

// The server keeps its sessions, and waits in them for transfers that can't reach it.
TEST(LostGateway, HoldsUpNoProgramAndNoNewsForMuchLonger) {
  FtpStorage storage;
  const std::string served = "cd '" + storage.OnDisk("") + "'; ";
  Shell(served + "mkdir folder; echo old | tee changed read unread saved folder/a");
  FaultProxy proxy(storage.server().port());
  DriveSpec ftp = storage.Drive();
  ftp.sign_in = storage.SignIn(JsonOf({{"url", proxy.Url("ftp")}}).ToText());
  Service service;
  const Drive drive =
      service.Mount(Drive("Work", ftp).With("mount_info", "no_delayed_listing", true));
  const std::string mounted = "cd '" + drive.path() + "'; ";
  Shell(mounted + "ls; cat changed read");

  constexpr std::chrono::seconds kLost{3}, kSoon{15};
  const auto begun = std::chrono::steady_clock::now();
  const auto passed = [&] { return std::chrono::steady_clock::now() - begun; };
  proxy.Script({"*away"});
  Shell(served + "echo new | tee changed added");
  std::vector<std::jthread> programs;
  for (const std::string work : {"ls", "ls folder", "cat read", "cat unread", "cat changed",
                                 "echo mine > saved", "echo mine > sent", "mkdir made"}) {
    programs.emplace_back([&, work] {
      Shell(mounted + work);
      EXPECT_LT(passed(), kSoon) << work;
    });
  }
  std::this_thread::sleep_for(kLost);
  proxy.Script({});
  programs.clear();
  EXPECT_TRUE(
      Eventually([&] { return Shell(mounted + "cat changed added").output == "new\nnew\n"; }));
  EXPECT_LT(passed(), kSoon);
}

// Its file is safe by then.
TEST(SilentServer, IsNotWaitedForByAForcedUnmount) {
  const Server server(ServerKind::kApache);
  FaultProxy proxy(server.port());
  Service service;
  const Drive drive = service.Mount(Drive("Work", WebDavDrive(proxy.Url("http"))));
  std::vector<std::string> faults;
  for (const char* content : {"first", "second"}) {
    const size_t before = proxy.Requests().size();
    WriteFile(drive / "a", content);
    service.AwaitUpload(drive / "a");
    const std::vector<std::string> requests = proxy.Requests();
    const auto put = std::find_if(requests.begin() + before, requests.end(),
                                  [](const auto& request) { return request.starts_with("PUT"); });
    faults.assign(put - requests.begin() - before, "ok");
  }
  faults.push_back("*hang");  // Behind the last byte.
  proxy.Script(faults);
  WriteFile(drive / "a", "new");
  ASSERT_TRUE(Eventually([&] { return ReadFile(server.folder() / "a") == "new"; }));
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_EQ(service.Disconnect(drive, /*force=*/true), 0);
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(18));
  EXPECT_EQ(KeptCopies("a"), std::vector<std::string>{"new"});
}

// A delete that its program was told is done is told of.
TEST(SilentServer, KeepsNoForcedUnmountWaitingForChanges) {
  const Server server(ServerKind::kApache);
  WriteFile(server.folder() / "a", "old");
  FaultProxy proxy(server.port());
  Service service;
  for (const std::string command : {"rm a", "mkdir b"}) {
    proxy.Script({});
    const Drive drive = service.Mount(Drive("Work", WebDavDrive(proxy.Url("http"))));
    const std::string mounted = "cd '" + drive.path() + "'; ";
    Shell(mounted + "ls");
    proxy.Script({"*hang"});
    auto program = std::async(std::launch::async, [&] { return Shell(mounted + command).status; });
    program.wait_for(std::chrono::seconds(5));
    const auto begun = std::chrono::steady_clock::now();
    EXPECT_EQ(service.Disconnect(drive, /*force=*/true), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(18)) << command;
    EXPECT_EQ(program.get() == 0, command == "rm a");
  }
  const JsonObject told = JsonOf({{"method", "error"}, {"op", "delete"}});
  EXPECT_EQ(service.Events(JsonOf({{"data", told}})).size(), 1u);
}

}  // namespace
}  // namespace test
