// Against a server with the ways of Nextcloud.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <future>

#include "connectors/webdav/tests/apache_storage.h"
#include "tests/support/support.h"
#include "tests/system/service.h"

namespace test {
namespace {

namespace fs = std::filesystem;

class SabreDav : public testing::Test {
 protected:
  SabreDav() { setenv("TS_RETRY_SECOND_MS", "1", true); }

  DriveSpec Drive(const std::string& password = kServerPassword) const {
    return WebDavDrive(server_.Url("http") + "/dav/files/peer@example.com", password);
  }

  const Server server_{ServerKind::kSabreDav, {{"NAME", "peer@example.com"}}};
};

TEST_F(SabreDav, TheAddressMayBeCopiedFromItsPages) {
  WriteFile(server_.folder() / "100%25.txt", "data");
  Connection c(WebDavDrive(server_.Url("http") + "/dav/files/peer%40example.com/"));
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  EXPECT_EQ(c.Content(c.Child(c.Root(), "100%25.txt")), "data");
}

TEST_F(SabreDav, AChangedPasswordLocksNobodyOut) {
  WriteFile(server_.folder() / "f", "data");
  Connection c(Drive());
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  const Connection::Item file = c.Child(c.Root(), "f");
  WriteFile(server_.state() / "password", "new");
  std::vector<std::future<AERROR>> looks;
  while (looks.size() < 4) {
    looks.push_back(std::async(std::launch::async, [&, item = file]() mutable {
      return c->GetFileInfo(item.id.c_str(), &item, nullptr);
    }));
  }
  for (auto& look : looks)
    EXPECT_THAT(look.get(), testing::AnyOf(AERROR::AUTH_RETRY, AERROR::AUTH_FAILED));
  std::vector<Connection::Item> items;
  EXPECT_TRUE(Eventually([&] { return c.List(c.Root(), &items) == AERROR::AUTH_FAILED; }));
  for (int times = 0; times < 10; ++times) {
    EXPECT_EQ(c.List(c.Root(), &items), AERROR::AUTH_FAILED);
    c->GetQuota(nullptr, nullptr);
  }
  EXPECT_EQ(Connection(Drive("new")).Connect(), AERROR::SUCCESS);
}

TEST_F(SabreDav, APasswordThatHasWorkedIsTriedOnceMoreWhenTheAccountsWereAway) {
  setenv("TS_RETRY_SECOND_MS", "50", true);
  Connection c(Drive());
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  std::vector<Connection::Item> items;
  WriteFile(server_.state() / "password", "none");
  std::vector<std::future<AERROR>> looks;  // Some are refused when the first trial has ended.
  while (looks.size() < 8) {
    looks.push_back(std::async(std::launch::async, [&c] {
      Connection::Item root = c.Root();
      return c.Info(&root);
    }));
  }
  for (auto& look : looks) EXPECT_EQ(look.get(), AERROR::AUTH_RETRY);
  for (int times = 0; times < 15; ++times)
    EXPECT_EQ(c.List(c.Root(), &items), AERROR::AUTH_RETRY) << "and hardly any of them is sent";
  WriteFile(server_.state() / "password", kServerPassword);
  EXPECT_TRUE(Eventually([&] { return c.List(c.Root(), &items) == AERROR::SUCCESS; }));
}

TEST_F(SabreDav, AnUploadDuringWhichThePasswordChangesGoesUpWithTheNewOne) {
  Connection c(Drive());
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  Connection::Item file;
  file.name = "f";
  Transfer sending;
  sending.on_piece = [&](long long) {
    WriteFile(server_.state() / "password", "new");
    return c->SetOpt("password", "new");
  };
  EXPECT_EQ(c.Upload(c.Root(), &file, "data", sending), AERROR::SUCCESS);
  EXPECT_EQ(ReadFile(server_.folder() / "f"), "data");
}

TEST_F(SabreDav, WhatSomebodyReadsIsRenamedOnceHeHasDone) {
  Connection c(Drive());
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  Connection::Item folder = c.MakeFolder(c.Root(), "folder");
  const Connection::Item file = c.Put(folder, "f", RandomBytes(20 << 20));
  const auto rename = [&] { return c.Move(&folder, c.Root(), c.Root(), "new"); };
  Transfer reader;
  reader.on_piece = [&](long long offset) {
    return offset > 0 || rename() == AERROR::RETRY ? AERROR::SUCCESS : AERROR::FAILED;
  };
  std::string data;
  EXPECT_EQ(c.Read(file, 0, file.size, &data, reader), AERROR::SUCCESS);
  EXPECT_EQ(rename(), AERROR::SUCCESS);
}

// Its shares hang on the file's id, which this server takes from the disk.
TEST_F(SabreDav, ASaveByRenameLeavesTheDocumentItsShares) {
  const std::string document = server_.folder() / "doc";
  WriteFile(document, "old");
  struct stat before = {}, after = {};
  ASSERT_EQ(stat(document.c_str(), &before), 0);
  Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", Drive()));
  for (const std::string pause : {"0", "3"}) {
    const auto save = Shell("cd '" + drive.path() + "'; echo " + pause + " > new; sleep " + pause +
                            "; mv new doc; cat doc");
    EXPECT_EQ(save.output, pause + "\n");
  }
  service.Unmount(drive);
  ASSERT_EQ(stat(document.c_str(), &after), 0);
  EXPECT_EQ(after.st_ino, before.st_ino);
  EXPECT_EQ(Shell("cd '" + server_.folder().string() + "'; head *").output, "3\n");
}

TEST_F(SabreDav, WhatIsSavedAfterThePasswordHasChangedGoesUpWithTheNewOne) {
  Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", Drive()));
  EXPECT_EQ(Shell("ls " + drive.path()).output, "");
  WriteFile(server_.state() / "password", "new");
  WriteFile(drive / "f", "late");
  const JsonObject told = JsonOf(
      {{"data",
        JsonOf({{"method", "error"}, {"op", "readdir"}, {"message", "AERROR::AUTH_FAILED"}})}});
  EXPECT_TRUE(Eventually([&] { return !service.Events(told).empty(); }));
  const JsonObject sign_in =
      JsonOf({{"pid", drive.request().TextAt("protocol_info/pid")}, {"password", "new"}});
  EXPECT_EQ(service.Ask(JsonOf({{"cmd", "update_protocol_info"},
                                {"param1", drive.request().TextAt("protocol_info/drive_id")},
                                {"param2", sign_in.ToText()}})),
            0);
  EXPECT_TRUE(Eventually([&] { return fs::exists(server_.folder() / "f"); }));
  service.Unmount(drive);
  EXPECT_EQ(ReadFile(server_.folder() / "f"), "late");
}

}  // namespace
}  // namespace test
