// The library's own rules: limits, error codes, bad input, and its end.
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "browse/tests/browser.h"
#include "connectors/box/tests/fake_box.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "tests/servers/fault_proxy.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

JsonObject Open(const DriveSpec& drive) { return Take(tsbr_open(SpecOf(drive).ToText().c_str())); }

TEST(Listing, ComesInChunksAndEndsAtItsLimit) {
  FolderStorage storage;
  const Browser browser(SpecOf(storage.Drive()));
  ASSERT_EQ(mount("none", storage.folder().path().c_str(), "tmpfs", 0, nullptr), 0);
  int made = 0;
  const auto list = [&](int entries) {
    while (made < entries) mknod((storage.folder() / std::to_string(made++)).c_str(), S_IFREG, 0);
    return browser.List(browser.root_id());
  };
  const Browser::Listing some = list(1001);
  EXPECT_THAT(some.chunk_sizes, ElementsAre(500, 500, 1));
  EXPECT_EQ(some.result.ToText(), R"({"count":1001,"ok":true,"truncated":false})");
  EXPECT_EQ(some.files[0].TextAt("parent"), browser.root_id());
  const Browser::Listing too_many = list(100001);
  EXPECT_EQ(too_many.files.size(), 100000u);
  EXPECT_EQ(too_many.result.ToText(), R"({"count":100001,"ok":true,"truncated":true})");
  umount(storage.folder().path().c_str());
}

TEST(Opening, SaysWhyItFailed) {
  fake::ShortenPauses();
  const Server plain(ServerKind::kApache), self_signed(ServerKind::kApache, {{"TLS", "1"}});
  EXPECT_EQ(CodeOf(Open(WebDavDrive(plain.Url("http"), "wrong"))), TSBR_ACCESS_DENIED);
  EXPECT_EQ(CodeOf(Open(WebDavDrive("http://127.0.0.1:" + std::to_string(FreePort())))),
            TSBR_NETWORK);
  EXPECT_EQ(Open(WebDavDrive(self_signed.Url("https"))).NumberAt("error/aerror"),
            AERROR::CERT_INVALID);
  EXPECT_EQ(Open({.type = "s3"}).ToText(),
            R"({"error":{"aerror":0,"code":3,"msg":"protocol module not found: s3"},"ok":false})");
}

TEST(Upload, ARepeatedRequestSendsTheRightBytes) {
  fake::ShortenPauses();
  const Server server(ServerKind::kApache);
  FaultProxy proxy(server.port());
  const Browser browser(SpecOf(WebDavDrive(proxy.Url("http"))));
  const std::string data = RandomBytes(300000);
  proxy.Script({"ok", "ok", "status 429"});  // First the name is looked for.
  browser.Put(browser.root_id(), "file", data);
  EXPECT_TRUE(ReadFile(server.folder() / "file") == data);
}

TEST(Upload, TakesRegularFilesOnly) {
  FolderStorage storage;
  const Browser browser(SpecOf(storage.Drive()));
  const TempDir local;
  ASSERT_EQ(mkfifo((local / "pipe").c_str(), 0600), 0);
  for (const std::string& source : {local.path(), local / "pipe", local / "missing"}) {
    const JsonObject result =
        Take(tsbr_upload(browser.handle(), browser.root_id().c_str(), source.c_str(), "x", 1));
    EXPECT_EQ(CodeOf(result), TSBR_IO_FAILED) << source;
  }
  EXPECT_FALSE(Exists(storage.folder() / "x"));
}

TEST(Download, FailsOnAFullDiskAndInAMissingFolder) {
  ApacheStorage storage;
  WriteFile(storage.folder() / "file", RandomBytes(3 << 20));
  const Browser browser(SpecOf(storage.Drive()));
  const JsonObject file = browser.Child(browser.root_id(), "file");
  const TempDir disk;
  ASSERT_EQ(mount("none", disk.path().c_str(), "tmpfs", 0, "size=1m"), 0);
  const JsonObject full = Browser::Await(browser.StartDownload(file, disk / "copy"));
  EXPECT_EQ(CodeOf(full), TSBR_IO_FAILED);
  EXPECT_EQ(full.TextAt("error/msg"), "No space left on device");
  EXPECT_EQ(Browser::Await(browser.StartDownload(file, disk / "no/copy")).TextAt("error/msg"),
            "cannot open local file");
  umount(disk.path().c_str());
}

TEST(Closing, CancelsATransferOnAFrozenServer) {
  SftpStorage storage;
  WriteFile(storage.OnDisk("/file"), "text");
  const Browser browser(SpecOf(storage.Drive()));
  const JsonObject file = browser.Child(browser.root_id(), "file");
  const TempDir local;
  storage.Freeze();
  const int64_t op = browser.StartDownload(file, local / "copy");
  EXPECT_EQ(Take(tsbr_download(browser.handle(), file.ToText().c_str(), "/tmp/x", op))
                .TextAt("error/msg"),
            "op_id already in use");
  const std::jthread closer([&] { tsbr_close(browser.handle()); });
  EXPECT_TRUE(Eventually(
      [&] { return CodeOf(Take(tsbr_delete(browser.handle(), "{}"))) == TSBR_NOT_FOUND; }));
  storage.Thaw();
  EXPECT_EQ(CodeOf(Browser::Await(op)), TSBR_CANCELLED);
}

TEST(Closing, AProcessMayEndWithOpenSessions) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto end_in_a_transfer = [] {
    SftpStorage storage;
    const auto* browser = new Browser(SpecOf(storage.Drive()));
    WriteFile("/tmp/source", RandomBytes(32 << 20));
    Browser::AwaitProgress(browser->StartUpload("", "/tmp/source", "file"));
    storage.Freeze();
    exit(0);
  };
  EXPECT_EXIT(end_in_a_transfer(), testing::ExitedWithCode(0), "");
}

TEST(Delete, ThatABusyServiceLetsWaitSparesWhatSomebodySavesMeanwhile) {
  fake::FakeStorage<fake::Box> box("box", "box");
  for (const char* path : {"/saved", "/untouched"}) box.service().tree().Put(path, "text");
  const Browser browser(SpecOf(box.Drive()));
  const auto remove = [&](const char* name) {
    const JsonObject file = browser.Child(browser.root_id(), name);
    return Take(tsbr_delete(browser.handle(), file.ToText().c_str()));
  };
  fake::Fault busy = fake::Fault::Status(429);
  box.service().Script({"DELETE"}, busy);
  EXPECT_EQ(CodeOf(remove("untouched")), 0);
  busy.before = [&](fake::Request&) { box.service().tree().Put("/saved", "theirs"); };
  box.service().Script({"DELETE"}, busy);
  EXPECT_EQ(remove("saved").TextAt("error/msg"),
            "Somebody else has saved this file in the meantime.");

  box.service().Script({"DELETE"}, busy);
  box.service().Script({"GET", "/files/", 0, fake::kAlways}, fake::Fault::Status(500));
  EXPECT_NE(CodeOf(remove("saved")), 0) << "though nobody could tell whose the file was";
  EXPECT_EQ(browser.Names(browser.root_id()), std::vector<std::string>{"saved"});
}

TEST(Delete, OfAFolderTakesWhatIsInIt) {
  fake::FakeStorage<fake::Box> box("box", "box");
  box.service().tree().Put("/folder/file", "text");
  const Browser browser(SpecOf(box.Drive()));
  const JsonObject folder = browser.Child(browser.root_id(), "folder");
  EXPECT_EQ(CodeOf(Take(tsbr_delete(browser.handle(), folder.ToText().c_str()))), 0);
  EXPECT_THAT(browser.Names(browser.root_id()), testing::IsEmpty());
}

TEST(Tokens, AnExpiredOneAsksForANewSignInAndNoneIsLogged) {
  fake::FakeStorage<fake::Box> box("box", "box");
  box.service().tree().Put("/file", "text");
  const TempDir local;
  JsonObject spec = SpecOf(box.Drive());
  spec.Insert("verbose", true);
  spec.Insert("log_path", local / "log");
  WriteFile(local / "log", "by an earlier version, for all to read\n");
  spec.Insert("protocol_info", JsonObject(R"({"expires":3600})"));
  const std::string token = box.Secret();
  // A connector that is refused once while it signs in writes its tokens back.
  box.service().Script({}, fake::Fault::Status(401));
  const Browser browser(spec);
  const std::vector<JsonObject> writebacks = Browser::Writebacks(browser.handle());
  ASSERT_FALSE(writebacks.empty());
  EXPECT_EQ(writebacks.back().TextAt("access_token"), token);
  EXPECT_EQ(writebacks.back()["expires"].ToText(), R"("3600")");
  const JsonObject file = browser.Child(browser.root_id(), "file");

  box.service().ExpireToken();
  EXPECT_EQ(CodeOf(Browser::Await(browser.StartDownload(file, local / "copy"))),
            TSBR_REAUTH_REQUIRED);
  EXPECT_EQ(CodeOf(Browser::Await(browser.StartUpload(browser.root_id(), local / "copy", "new"))),
            TSBR_REAUTH_REQUIRED);
  EXPECT_EQ(CodeOf(browser.List(browser.root_id()).result), TSBR_REAUTH_REQUIRED);

  const std::string log = ReadFile(local / "log");
  EXPECT_EQ(Shell("stat -c %a '" + (local / "log") + "'").output, "600\n");
  EXPECT_THAT(log, HasSubstr("[TSBROWSE] session opened handle="));
  EXPECT_THAT(log, HasSubstr("[TSBROWSE] refresh denied outside Connect - session needs reauth"));
  EXPECT_THAT(log, HasSubstr("[VERBOSE] ["));
  EXPECT_THAT(log, Not(HasSubstr(token)));
  EXPECT_THAT(log, Not(HasSubstr("refresh-1")));
}

TEST(BadInput, IsRefusedWithItsCode) {
  FolderStorage storage;
  const Browser browser(SpecOf(storage.Drive()));
  const int64_t open = browser.handle(), dead = Browser(SpecOf(storage.Drive())).handle();
  const char* const file = R"({"id":"/nowhere"})";
  for (char* result :
       {tsbr_open(nullptr), tsbr_open("{"), tsbr_open("[]"), tsbr_open(R"({"type":7})"),
        tsbr_list(dead, nullptr, 1), tsbr_mkdir(open, "", nullptr),
        tsbr_rename(open, file, nullptr), tsbr_rename(open, "no JSON", "x"),
        tsbr_move(open, file, nullptr, "x"), tsbr_move(open, R"({"id":""})", "", "x"),
        tsbr_delete(open, nullptr), tsbr_delete(open, "[]"), tsbr_download(open, file, nullptr, 1),
        tsbr_download(open, R"({"id":"x","size":-1})", "/tmp/x", 1),
        tsbr_upload(open, "", "/tmp/x", nullptr, 1)}) {
    const JsonObject answer = Take(result);
    EXPECT_EQ(CodeOf(answer), TSBR_INVALID_ARGUMENT) << answer.ToText();
  }
  for (char* result : {tsbr_list(dead, "", 1), tsbr_mkdir(dead, "", "x"),
                       tsbr_rename(dead, file, "x"), tsbr_move(dead, file, "", nullptr),
                       tsbr_delete(0, file), tsbr_download(dead, file, "/tmp/x", 1),
                       tsbr_upload(dead, "", "/tmp/x", "x", 1), tsbr_transfer_progress(-1)}) {
    const JsonObject answer = Take(result);
    EXPECT_EQ(CodeOf(answer), TSBR_NOT_FOUND) << answer.ToText();
  }
  tsbr_close(dead);
  tsbr_transfer_cancel(-1);
  tsbr_free_buf(nullptr);
}

}  // namespace
}  // namespace test
