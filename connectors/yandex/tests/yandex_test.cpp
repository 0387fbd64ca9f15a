#include "common/folder_content.h"
#include "common/text_result.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "connectors/tests/fake/rclone.h"
#include "connectors/yandex/tests/fake_yandex.h"
#include "tests/system/service.h"

namespace {

using fake::Fault;
using fake::Named;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct YandexStorage : fake::FakeStorage<fake::Yandex> {
  YandexStorage() : FakeStorage("yandex", "yandex") {}
};

using YandexTest = fake::CloudTest<YandexStorage>;

TEST(FakeYandex, ServesAnIndependentClient) {
  fake::Running<fake::Yandex> yandex;
  fake::Rclone(yandex, "type = yandex").ExpectEverydayWork();
}

TEST_F(YandexTest, TheAccountIsAskedForOnceAndWithoutARenewal) {
  std::string user;
  unsigned long long total = 0;
  ReceiveText([&](char* buf, int* len) { return drive()->GetUserInfo(buf, len); }, &user);
  EXPECT_EQ(drive()->GetQuota(&total, nullptr), AERROR::SUCCESS);
  EXPECT_EQ(user, "Tess");
  EXPECT_EQ(total, 10ull << 30);

  service().ExpireToken();
  EXPECT_EQ(drive().Connect(), AERROR::AUTH_FAILED);
  EXPECT_EQ(service().Count(), 2u);
}

TEST_F(YandexTest, ASignInMayNotSeeTheUsersName) {
  service().Script({"GET", "/v1/disk/"}, Fault::Rewrite([](fake::Response& response) {
                     fake::Value account = fake::Parse(response.body);
                     account["user"].removeMember("display_name");
                     response.body = fake::ToText(account);
                   }));
  ASSERT_EQ(drive().Connect(), AERROR::SUCCESS);
  std::string user;
  ReceiveText([&](char* buf, int* len) { return drive()->GetUserInfo(buf, len); }, &user);
  EXPECT_EQ(user, "tess");
}

// The refresh token ends with the access token.
TEST_F(YandexTest, TokensAreRenewedMonthsBeforeTheyEnd) {
  int renewals = 0;
  const auto mount = [&](const std::string& last_renewal, bool is_refused = false) {
    test::DriveSpec spec = storage_.Drive();
    spec.stored["last_renewal"] = last_renewal;
    renewals = 0;
    spec.renew = [&, is_refused](const std::string&) {
      ++renewals;
      return is_refused ? "" : service().SignInText();
    };
    Connect(spec);
    for (int n = 0; n < 3; ++n) drive()->GetQuota(nullptr, nullptr);
    return renewals;
  };
  const std::time_t now = std::time(nullptr), day = 24 * 3600;
  EXPECT_EQ(mount(""), 1);
  EXPECT_EQ(mount(drive().host().Stored("last_renewal")), 0);
  EXPECT_EQ(mount(std::to_string(now - 80 * day)), 0);
  EXPECT_EQ(mount(std::to_string(now - 100 * day)), 1);
  EXPECT_EQ(mount("", /*is_refused=*/true), 1);
  EXPECT_THAT(drive().Names(root_), testing::IsEmpty()) << "the sign-in is still good";

  // No pause lasts any time now, also not that until the next day.
  const std::string second = getenv("TS_RETRY_SECOND_MS");
  setenv("TS_RETRY_SECOND_MS", "0", /*replace=*/1);
  EXPECT_EQ(mount("", /*is_refused=*/true), 2);
  setenv("TS_RETRY_SECOND_MS", second.c_str(), /*replace=*/1);
  EXPECT_THAT(drive().Names(root_), testing::IsEmpty()) << "the sign-in is still good";
}

TEST_F(YandexTest, NamesMayHoldColons) {
  const Item folder = drive().MakeFolder(root_, "a:b");
  Item file = drive().Put(root_, "12:30", "data");
  ASSERT_EQ(drive().Move(&file, root_, folder, "c:d"), AERROR::SUCCESS);
  EXPECT_EQ(drive().Content(file), "data");
  EXPECT_EQ(tree().ContentOf("a:b/c:d"), "data");
}

TEST_F(YandexTest, ListsInPagesAndRenewsItsTokenOnTheWay) {
  for (int n = 0; n < 250; ++n) tree().Put(std::to_string(n), "");
  service().Script({.path = "/resources", .skip = 1},
                   Fault::Before([&] { service().ExpireToken(); }));
  EXPECT_EQ(drive().Names(root_).size(), 250u);
  std::vector<std::string> offsets;
  for (const auto& page : service().Requests("GET", "/resources")) {
    offsets.push_back(page.Query("offset"));
  }
  EXPECT_THAT(offsets, ElementsAre("0", "100", "100", "200"));

  // A listing that is cut short must not pass for a complete one.
  std::vector<Item> items;
  service().Script({.path = "/resources", .skip = 1}, Fault::Answer({200, {}, "{}"}));
  EXPECT_EQ(drive().List(root_, &items), AERROR::FAILED);
}

TEST_F(YandexTest, TransfersGoThroughLinksThatShowInNoLog) {
  drive()->SetOpt("verbose", "on");
  Item file = drive().Put(root_, "f", "0123456789");
  std::string data;
  EXPECT_EQ(drive().Read(file, 2, 3, &data), AERROR::SUCCESS);
  EXPECT_EQ(data, "234");
  EXPECT_EQ(service().Requests("GET", "-storage").at(0).Header("Range"), "bytes=2-4");
  EXPECT_THAT(drive().log(), Not(HasSubstr("secret-link")));

  service().Script({"GET", "-storage", 0, fake::kAlways}, Fault::Status(416));
  EXPECT_EQ(drive().Read(file, 2, 3, &data), AERROR::FILE_READ_FAILED);
  service().Script({"PUT", "-up"}, Fault::Status(507));
  EXPECT_EQ(drive().Upload(root_, &file, "too much"), AERROR::FAILED);
}

TEST_F(YandexTest, WorkInTheBackgroundIsFollowedToItsEnd) {
  struct Case {
    int polls;
    const char* ending;
    AERROR result;
  };
  const Case cases[] = {{0, "failed", AERROR::FAILED},
                        {fake::kAlways, "success", AERROR::TIMEDOUT},
                        {2, "success", AERROR::SUCCESS}};
  tree().Put("moved/f", "data");
  tree().Put("deleted/f", "data");
  Item moved = drive().Child(root_, "moved"), deleted = drive().Child(root_, "deleted");
  EXPECT_EQ(drive().Delete(root_, deleted), AERROR::DIR_NOT_EMPTY);
  deleted.attr |= kAttrWithContent;
  for (const auto& [polls, ending, result] : cases) {
    service().SetOperations(polls, ending);
    EXPECT_EQ(drive().Move(&moved, root_, root_, "new"), result);
    if (result == AERROR::TIMEDOUT) continue;
    EXPECT_EQ(drive().Delete(root_, deleted), result);
  }
  EXPECT_THAT(tree().Paths(), ElementsAre("/new/", "/new/f"));
  EXPECT_EQ(moved.id, "disk:/new");
  std::vector<Item> items;
  EXPECT_EQ(drive().List(deleted, &items), AERROR::FILE_NOT_FOUND);

  service().Script({"POST", "/move"}, Fault::Answer({202, {}, "{}"}));
  EXPECT_EQ(drive().Move(&moved, root_, root_, "newer"), AERROR::FAILED);
}

TEST_F(YandexTest, AnUploadThatIsOnlyAcceptedIsWaitedFor) {
  Item file = drive().Put(root_, "f", "old");
  service().Script({"PUT", "-up", 0, fake::kAlways}, Fault::Status(202));
  EXPECT_EQ(drive().Upload(root_, &file, "never filed"), AERROR::TIMEDOUT);

  const auto look_up = [](const fake::Request& request) {
    return request.path.ends_with("/resources");
  };
  // Also where it is as long as the old one.
  for (const std::string content : {"late", "last"}) {
    service().Script({.skip = 2, .where = look_up},
                     Fault::Before([=, this] { tree().Put("f", content); }));
    EXPECT_EQ(drive().Upload(root_, &file, content), AERROR::SUCCESS);
    EXPECT_EQ(file.size, 4);
    EXPECT_EQ(tree().ContentOf("f"), content);
  }

  // A program goes on writing meanwhile.
  std::string content = "sent";
  test::Transfer transfer;
  transfer.on_piece = [&, is_sent = false](long long) mutable {
    if (std::exchange(is_sent, true)) content = "next";
    return AERROR::SUCCESS;
  };
  service().Script({.skip = 2, .where = look_up}, Fault::Before([&] { tree().Put("f", "sent"); }));
  EXPECT_EQ(drive().Upload(root_, &file, content, transfer), AERROR::SUCCESS);
}

TEST_F(YandexTest, RefusalsHaveTheirOwnCodes) {
  Item file = drive().Put(root_, "f", "mine"), folder = Named("taken");
  tree().Put("taken", "theirs");
  EXPECT_EQ(drive().Move(&file, root_, root_, "taken"), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(drive().CreateFolder(root_, &folder), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(drive().Upload(root_, &folder, "mine", {}, UPLOAD_FLAG::kNewName),
            AERROR::ALREADY_EXISTS);
  EXPECT_EQ(drive().Content(drive().Child(root_, "taken")), "theirs");
  service().Script({"PUT", "-up"}, Fault::Before([&] { tree().Put("new", "theirs"); }));
  Item late = Named("new");
  EXPECT_EQ(drive().Upload(root_, &late, "mine", {}, UPLOAD_FLAG::kNewName),
            AERROR::ALREADY_EXISTS);

  // Done is done, even when the look-up afterwards fails.
  service().Script({"GET", "/resources"}, Fault::Status(500));
  EXPECT_EQ(drive().Move(&file, root_, root_, "g"), AERROR::SUCCESS);
  EXPECT_EQ(drive().Content(file), "mine");
  tree().RemovePath("g");
  EXPECT_EQ(drive().Move(&file, root_, root_, "h"), AERROR::FILE_NOT_FOUND);
}

TEST_F(YandexTest, ARefusalsReasonDecides) {
  const auto refusal = [](const char* error) {
    return fake::Object({{"error", error}, {"description", "Yandex says no."}});
  };
  const std::tuple<int, const char*, AERROR> cases[] = {
      {409, "DiskResourceAlreadyExistsError", AERROR::ALREADY_EXISTS},
      {409, "DiskPathDoesntExistsError", AERROR::FAILED},
      {403, "DiskForbiddenError", AERROR::ACCESS_DENIED},
      {423, "DiskUploadTrafficLimitExceeded", AERROR::FAILED},
      {423, "DiskResourceLockedError", AERROR::SUCCESS},
  };
  Item file = drive().Put(root_, "f", "data");
  for (const auto& [status, error, result] : cases) {
    service().Script({"POST", "/move"},
                     Fault::Answer(fake::Response::Json(refusal(error), status)));
    EXPECT_EQ(drive().Move(&file, root_, root_, "g"), result) << error;
    if (result != AERROR::SUCCESS) {
      EXPECT_EQ(drive().message(), "Yandex says no.");
    }
  }
}

// A drive shows "a " as "a" and hands that name back.
TEST_F(YandexTest, ADeleteGoesByTheIdAlone) {
  tree().Put("a", "stays");
  Item padded = drive().Put(root_, "a ", "goes");
  padded.name = "a";
  EXPECT_EQ(drive().Delete(root_, padded), AERROR::SUCCESS);
  EXPECT_THAT(tree().Paths(), ElementsAre("/a"));
}

TEST_F(YandexTest, GivesAPublicLink) {
  Item file = drive().Put(root_, "a%20b", "data");
  std::string link;
  EXPECT_EQ(drive()->GetShareableLink(&file, link), AERROR::SUCCESS);
  EXPECT_EQ(link, "https://public.example/" + tree().IdOf("a%20b"));
}

TEST(MountedYandex, FollowsWorkOnBothSides) {
  YandexStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

// Only here an item's id, "disk:/a", does not begin with that of its folder, which is empty.
TEST(MountedYandex, WorksInTheRoot) {
  YandexStorage storage;
  fake::Tree& tree = storage.service().tree();
  tree.Put("doc", "old");
  tree.Put("folder/inner", "inner");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Disk", storage.Drive()));
  const platform::ToolResult result = test::Shell("cd '" + drive.path() + R"('
    for version in 1 2; do printf $version > part; mv part doc; done
    mv folder renamed; printf ' more' >> renamed/inner; mv renamed/inner outer
    printf x > gone; rm gone; rmdir renamed)");
  EXPECT_EQ(result.status, 0) << result.output;
  service.Unmount(drive);
  EXPECT_THAT(tree.Paths(), ElementsAre("/doc", "/outer"));
  EXPECT_EQ(tree.ContentOf("doc"), "2");
  EXPECT_EQ(tree.ContentOf("outer"), "inner more");
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "Yandex", .start = test::Starts<YandexStorage>});
