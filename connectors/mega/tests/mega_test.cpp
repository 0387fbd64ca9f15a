#include <filesystem>
#include <future>

#include "common/text_result.h"
#include "connectors/mega/tests/fake_mega.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "tests/system/service.h"

namespace {

using fake::Fault;
using fake::Mega;
using fake::Named;
using testing::ElementsAre;
using testing::HasSubstr;

std::string SignIn(const char* password, const char* code = "") {
  return test::FormValues(
      JsonOf({{"user", Mega::kUser}, {"password", password}, {"passphrase", code}}).ToText());
}

struct MegaStorage : fake::FakeStorage<Mega> {
  MegaStorage() : FakeStorage("mega", "meganz") { fake::UseMegaInMemory(); }

  test::DriveSpec Drive() override {
    test::DriveSpec spec = FakeStorage::Drive();
    spec.sign_in = SignIn(Mega::kPassword);
    return spec;
  }
  std::string WrongSignIn() override { return SignIn("wrong"); }
  std::string Secret() override { return Mega::kPassword; }
  // It speaks no HTTP.
  bool RefuseNext(int) override { return false; }
  bool AnswerChange(int, bool) override { return false; }

 protected:
  fake::Match Change() const override { return {.path = "/upload"}; }
  Fault Busy() const override { return Fault::Answer(Mega::Error(-3)); }
};

class MegaTest : public fake::CloudTest<MegaStorage> {
 protected:
  void Fail(const char* call, int code, int times = 1) {
    service().Script({.path = call, .times = times}, Fault::Answer(Mega::Error(code)));
  }

  std::map<std::string, std::string> Files() {
    std::map<std::string, std::string> files;
    for (const fake::Item& item : tree().Below(tree().root_id())) {
      if (!item.folder) files[tree().PathOf(item.id)] += item.content();
    }
    return files;
  }
};

TEST_F(MegaTest, TheSecondFactorIsAskedForAndTakenOnTheNextTry) {
  const auto connect = [&](const char* password, const char* code) {
    return drive()->Connect(nullptr, SignIn(password, code).c_str());
  };
  service().RequireSecondFactor("123456");
  EXPECT_EQ(connect(Mega::kPassword, ""), AERROR::MULTI_FACTOR_REQUIRED);
  EXPECT_EQ(connect(Mega::kPassword, "654321"), AERROR::FAILED);
  EXPECT_EQ(connect("wrong", ""), AERROR::FAILED);
  Fail("/fetch", -3);
  EXPECT_EQ(connect(Mega::kPassword, "123456"), AERROR::FAILED);
  EXPECT_EQ(drive().Info(&root_), AERROR::INVALID_PARAMETER);
  EXPECT_EQ(connect(Mega::kPassword, "123456"), AERROR::SUCCESS);
  EXPECT_EQ(drive().Info(&root_), AERROR::SUCCESS);
}

TEST_F(MegaTest, TheClientGetsTheProxyAndTheLog) {
  const std::pair<const char*, const char*> cases[] = {{"No proxy", "0  "},
                                                       {"HTTP with TUNNEL", "2 http://p:81 u"},
                                                       {"SOCKS5", "2 socks5://p:81 u"}};
  for (const auto& [type, expected] : cases) {
    test::DriveSpec spec = storage_.Drive();
    const JsonObject proxy = JsonOf({{"type", type}, {"host", "p/"}, {"port", 81}, {"user", "u"}});
    spec.options = test::FormValues(JsonOf({{"proxy", proxy}}).ToText());
    Connect(spec);
    EXPECT_EQ(service().Requests("", "/login").back().Query("proxy"), expected);
  }
  EXPECT_THAT(drive().log(), HasSubstr("100% fake : client"));
}

TEST_F(MegaTest, TheQuotaIsKeptOnceItIsKnown) {
  unsigned long long total = 0, used = 0;
  Fail("/account", -3);
  EXPECT_EQ(drive()->GetQuota(&total, &used), AERROR::FAILED);
  for (int n = 0; n < 2; ++n) EXPECT_EQ(drive()->GetQuota(&total, &used), AERROR::SUCCESS);
  EXPECT_EQ(service().Count("", "/account"), 1u + 1);
  EXPECT_EQ(total, 1000u);
  EXPECT_EQ(used, 4u);

  std::string user;
  ReceiveText([&](char* buf, int* len) { return drive()->GetUserInfo(buf, len); }, &user);
  EXPECT_EQ(user, "Tess");
}

TEST_F(MegaTest, NoItemGetsTheIdOfAnother) {
  tree().PutFolder("Cloud Drive");
  tree().AddFile(tree().root_id(), "Cloud Drive/", "");
  EXPECT_THAT(drive().Names(root_), ElementsAre("Cloud Drive"));
  const Item folder = drive().Child(root_, "Cloud Drive");
  EXPECT_EQ(folder.id, "/Cloud Drive");

  tree().AddFile(tree().IdOf("Cloud Drive"), "..", "never shown");
  EXPECT_THAT(drive().Names(folder), testing::IsEmpty());
  EXPECT_EQ(drive().Delete(root_, folder), AERROR::DIR_NOT_EMPTY);
}

TEST_F(MegaTest, APathLeadsToTheVeryItemThatWasListed) {
  const std::string root = tree().root_id();
  for (const char* name : {"a\\b.txt", "ab.txt", "a:b", "a", "twin"}) {
    tree().AddFile(root, name, name);
  }
  tree().AddFolder(root, "twin");
  for (const char* name : {"a\\b.txt", "a:b"}) {
    Item file = drive().Child(root_, name);
    EXPECT_EQ(drive().Content(file), name);
    EXPECT_EQ(drive().Move(&file, root_, root_, "moved"), AERROR::SUCCESS);
    EXPECT_EQ(drive().Delete(root_, file), AERROR::SUCCESS);
  }
  Item twin = Named("twin");
  twin.id = "/twin";
  twin.attr = kAttrFile;
  EXPECT_EQ(drive().Content(twin), "twin");
  EXPECT_EQ(drive().Delete(root_, twin), AERROR::SUCCESS);
  EXPECT_EQ(drive().Delete(root_, twin), AERROR::FAILED);
  EXPECT_THAT(tree().Paths(), ElementsAre("/a", "/ab.txt", "/twin/"));
}

TEST_F(MegaTest, TheClientsDatabaseIsForNobodyElseAndGoesWithIt) {
  namespace fs = std::filesystem;
  const fs::path folder = service().Requests("", "/login").back().Query("folder");
  EXPECT_TRUE(fs::exists(folder / "account.db"));
  EXPECT_EQ(fs::status(folder).permissions(), fs::perms::owner_all);
  connection_.reset();
  EXPECT_FALSE(fs::exists(folder));
}

TEST_F(MegaTest, ASessionThatHasEndedIsNotTriedAgain) {
  Item file = drive().Put(root_, "f", "data");
  for (const char* name : {"d", "e"}) {
    Item folder = Named(name);
    if (folder.name == "d") Fail("/folder", -15);
    if (folder.name == "e") service().ChangePassword(Mega::kPassword);  // The tree is gone, too.
    EXPECT_EQ(drive().CreateFolder(root_, &folder), AERROR::AUTH_FAILED);
    service().ForgetRequests();
    EXPECT_EQ(drive().Info(&file), AERROR::AUTH_FAILED);
    EXPECT_EQ(drive().Upload(root_, &file, "data"), AERROR::AUTH_FAILED);
    EXPECT_EQ(service().Count(), 0u);
    EXPECT_EQ(drive()->Connect(nullptr, SignIn(Mega::kPassword).c_str()), AERROR::SUCCESS);
    EXPECT_EQ(drive().CreateFolder(root_, &folder), AERROR::SUCCESS);
  }
}

TEST_F(MegaTest, ANewPasswordBeginsANewSessionAtOnce) {
  const Item file = drive().Put(root_, "f", "data");
  const auto look = [&] {
    Item looked_up = file;
    return drive().Info(&looked_up);
  };
  const auto logins = [&] { return service().Count("", "/login"); };
  service().ChangePassword("new");
  EXPECT_EQ(look(), AERROR::AUTH_FAILED);
  service().ForgetRequests();

  drive()->SetOpt("password", "mistyped");
  for (int n = 0; n < 2; ++n) EXPECT_EQ(look(), AERROR::AUTH_FAILED);
  EXPECT_EQ(logins(), 1u);

  drive()->SetOpt("password", "new");
  Fail("/login", -3);
  EXPECT_EQ(look(), AERROR::TIMEDOUT);
  std::vector<std::future<AERROR>> others;
  for (int n = 0; n < 4; ++n) others.push_back(std::async(std::launch::async, look));
  for (auto& other : others) EXPECT_EQ(other.get(), AERROR::SUCCESS);
  EXPECT_EQ(logins(), 3u);
  EXPECT_EQ(drive().Content(file), "data");
}

TEST_F(MegaTest, ANameInUseIsNeverTaken) {
  for (const char* path : {"a/x", "a/y", "b/x"}) tree().Put(path, path);
  const auto before = Files();
  const Item a = drive().Child(root_, "a"), b = drive().Child(root_, "b");
  Item file = drive().Child(a, "x"), folder = Named("a");
  EXPECT_EQ(drive().Move(&file, a, a, "y"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().Move(&file, a, b, "x"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().CreateFolder(root_, &folder), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(drive().Upload(root_, &folder, "a file"), AERROR::FAILED);
  Fail("/move", -11);
  EXPECT_EQ(drive().Move(&file, a, b, "y"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(Files(), before);

  // Not even for the moment between the move and the rename.
  tree().OnChange([&] { EXPECT_EQ(Files().size(), 3u); });
  EXPECT_EQ(drive().Move(&file, a, b, "y"), AERROR::SUCCESS);
  EXPECT_EQ(Files(), (decltype(before){{"/a/y", "a/y"}, {"/b/x", "b/x"}, {"/b/y", "a/x"}}));
}

TEST_F(MegaTest, AStreamComesInFullPiecesAndItsRest) {
  const std::string content = test::RandomBytes(2 * kFetchPieceSize + 1007);
  const Item file = drive().Put(root_, "f", content);
  std::vector<long long> offsets;
  test::Transfer transfer;
  transfer.on_piece = [&](long long offset) { return offsets.push_back(offset), AERROR::SUCCESS; };
  std::string data;
  EXPECT_EQ(drive().Read(file, 7, 3 * kFetchPieceSize, &data, transfer), AERROR::SUCCESS);
  EXPECT_THAT(offsets, ElementsAre(7, 7 + kFetchPieceSize, 7 + 2 * kFetchPieceSize));
  EXPECT_TRUE(data == content.substr(7));

  service().Script({.path = "/stream"}, Fault::Answer({200, {}, "too short"}));
  EXPECT_EQ(drive().Read(file, 0, 100, &data), AERROR::FAILED);
}

TEST_F(MegaTest, AClosedHandleEndsAReadFromASilentService) {
  const Item file = drive().Put(root_, "f", "data");
  const test::Transfer transfer;
  service().Script({.path = "/stream"}, {.before = [&](auto&) { transfer.handle->SetClose(); },
                                         .delivery = Fault::Hang().delivery});
  std::string data;
  EXPECT_EQ(drive().Read(file, 0, 4, &data, transfer), AERROR::READ_CANCELED);
  EXPECT_EQ(drive().Content(file), "data");
}

TEST_F(MegaTest, AnUploadIsRetriedFourTimesAndOnlyWhereThatMayHelp) {
  struct Case {
    int code, failures;
    bool online, closed;
    size_t attempts;
  };
  const Case cases[] = {{-3, 4, true, false, 5},
                        {-21, 5, true, false, 5},
                        {-17, 1, true, false, 1},
                        {-3, 1, false, false, 1},
                        {-3, 1, true, true, 1}};
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    const test::Transfer transfer;
    service().ForgetRequests();
    service().Script({.path = "/upload", .times = c.failures},
                     {.before = [&](auto&) { c.closed ? transfer.handle->SetClose() : void(); },
                      .instead = Mega::Error(c.code)});
    if (!c.online) Fail("/online", -3);
    Item file = Named("f");
    EXPECT_EQ(drive().Upload(root_, &file, "data", transfer),
              c.attempts > size_t(c.failures) ? AERROR::SUCCESS : AERROR::FAILED);
    EXPECT_EQ(service().Count("", "/upload"), c.attempts);
  }
}

TEST_F(MegaTest, NewContentOfTheSameSizeAndTimeIsSent) {
  for (const char* content : {"one", "two", "six"}) {
    Item file = Named("f");
    file.mtime = "2024-03-10T09:30:00.000Z";
    ASSERT_EQ(drive().Upload(root_, &file, content), AERROR::SUCCESS);
    EXPECT_EQ(tree().ContentOf("f"), content);
  }
}

TEST_F(MegaTest, ASlowUploadReportsProgress) {
  // It answers in single bytes, as a cache may answer with less than it was asked for.
  struct Source final : ICacheIO {
    AERROR Read(_READDATA* request) override {
      *request->buffer = "data"[request->offset];
      request->done = 1;
      return AERROR::SUCCESS;
    }
    AERROR Write(_WRITEDATA*) override { return AERROR::NOT_SUPPORTED; }
    std::atomic<long long> reported = 0;
  } source;
  const auto handle = std::make_shared<_FS_HANDLE>();
  handle->progress_context = &source;
  handle->progress = [](long long, long long done, double, void* context) {
    static_cast<Source*>(context)->reported = done;
  };
  service().Script({.path = "/upload"}, Fault::Before([&] {
                     EXPECT_TRUE(test::Eventually([&] { return source.reported == 4; }));
                   }));
  Item file = Named("f");
  file.size = 4;
  EXPECT_EQ(drive()->Upload("/", handle, &source, &file, UPLOAD_FLAG::kFileSystem, nullptr),
            AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("f"), "data");
}

TEST(MountedMega, FollowsWorkOnBothSides) {
  MegaStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

}  // namespace

// The SDK answers look-ups from its own copy of the tree: a service that is away fails none.
CONNECTOR_CONFORMANCE({.name = "Mega", .start = test::Starts<MegaStorage>, .has_server = false});
