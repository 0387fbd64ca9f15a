#include <chrono>
#include <cstdlib>
#include <thread>

#include "common/closed_folder.h"
#include "common/folder_content.h"
#include "common/scope_exit.h"
#include "connectors/common/root_record.h"
#include "connectors/microsoft365/tests/graph_test.h"

namespace {

using fake::Fault;
using fake::Named;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr char kColleague[] = "b!colleague";

Fault Refusal(int status, const char* code, const char* message) {
  const fake::Value error = fake::Object({{"code", code}, {"message", message}});
  return Fault::Answer(fake::Response::Json(fake::Object({{"error", error}}), status));
}

using OneDriveTest = test::GraphTest<test::OneDriveStorage>;
using OneDriveBusinessTest = test::GraphTest<test::OneDriveBusinessStorage>;

TEST_F(OneDriveTest, TheRootShowsOwnAndSharedItemsAndTakesNone) {
  EXPECT_EQ(Account(), "Tess 1234/1099511627776");
  EXPECT_THAT(drive().Names(root_), ElementsAre("My Drive", "Shared with me"));
  Item file = drive().Put(Top(), "f", "data");
  service().ForgetRequests();
  EXPECT_TRUE(Open({"Shared with me"}).attr & kAttrUnreported);
  EXPECT_FALSE(Top().attr & kAttrUnreported);
  for (Item folder : {root_, Open({"Shared with me"})}) {
    Item other = Named("other");
    EXPECT_EQ(drive().Info(&folder), AERROR::SUCCESS);
    EXPECT_EQ(folder.attr & ~kAttrUnreported, kAttrFolder | kAttrVirtual | kAttrTakesNoFiles);
    EXPECT_EQ(drive().Upload(folder, &other, "data"), AERROR::ACCESS_DENIED);
    EXPECT_EQ(drive().CreateFolder(folder, &other), AERROR::ACCESS_DENIED);
    EXPECT_EQ(drive().Move(&file, Top(), folder, "f"), AERROR::ACCESS_DENIED);
  }
  EXPECT_EQ(service().Count(), 0u);

  Reconnect(R"({"show_shared":false})");
  EXPECT_THAT(drive().Names(root_), ElementsAre("f"));
}

TEST_F(OneDriveTest, SharedItemsAreWorkedOnInTheirOwnersDrive) {
  fake::Tree& theirs = service().drive(kColleague);
  theirs.Put("project/plan", "their plan");
  theirs.Put("memo", "their memo");
  tree().Put("project/plan", "mine, with the same ids");
  service().Share(kColleague, "project");
  service().Share(kColleague, "memo");
  service().SetPageSize(1);

  EXPECT_EQ(drive().Content(Open({"Shared with me", "memo"})), "their memo");
  const Item project = Open({"Shared with me", "project"});
  Item plan = drive().Child(project, "plan");
  EXPECT_EQ(drive().Content(plan), "their plan");
  ASSERT_EQ(drive().Upload(project, &plan, "edited"), AERROR::SUCCESS);
  const Item done = drive().MakeFolder(project, "done");
  ASSERT_EQ(drive().Move(&plan, project, done, "plan"), AERROR::SUCCESS);
  ASSERT_EQ(drive().Move(&plan, done, done, "final"), AERROR::SUCCESS);
  EXPECT_EQ(theirs.ContentOf("project/done/final"), "edited");
  EXPECT_EQ(drive().Info(&plan), AERROR::SUCCESS);
  EXPECT_THAT(plan.parents, ElementsAre(done.id));

  ASSERT_EQ(drive().Delete(done, plan), AERROR::SUCCESS);
  EXPECT_FALSE(theirs.Find("project/done/final"));
  EXPECT_EQ(tree().ContentOf("project/plan"), "mine, with the same ids");
}

TEST_F(OneDriveTest, WhatIsSharedIsRenamedAndDeletedForNobodyElse) {
  fake::Tree& theirs = service().drive(kColleague);
  theirs.Put("project/plan", "their plan");
  theirs.Put("memo", "their memo");
  for (const char* name : {"project", "memo"}) {
    service().Share(kColleague, name);
    service().AddToMyFiles(kColleague, name);
  }
  const std::vector<std::string> untouched = theirs.Paths();
  Changes();  // This tells it the root's id.
  for (const char* name : {"project", "memo"}) {
    SCOPED_TRACE(name);
    Item shared = Open({"Shared with me", name}), added = drive().Child(Top(), name);
    EXPECT_EQ(drive().Move(&shared, shared, shared, "renamed"), AERROR::ACCESS_DENIED);
    shared.attr |= kAttrWithContent;
    EXPECT_EQ(drive().Delete(shared, shared), AERROR::ACCESS_DENIED);

    const std::string id = added.id;
    ASSERT_EQ(drive().Move(&added, Top(), Top(), std::string("my ") + name), AERROR::SUCCESS);
    EXPECT_EQ(drive().Info(&added), AERROR::SUCCESS);
    EXPECT_EQ(added.id + added.name, id + "my " + name);
    EXPECT_THAT(added.parents, ElementsAre(Top().id));
    if (!(added.attr & kAttrFolder)) {
      ASSERT_EQ(drive().Upload(Top(), &added, "edited"), AERROR::SUCCESS);
      EXPECT_EQ(added.id, id);
      EXPECT_EQ(theirs.ContentOf("memo"), "edited");
    } else {
      EXPECT_EQ(drive().Content(drive().Child(added, "plan")), "their plan");
    }
    added.attr |= kAttrWithContent;
    ASSERT_EQ(drive().Delete(Top(), added), AERROR::SUCCESS);
  }
  EXPECT_EQ(theirs.Paths(), untouched);
  EXPECT_THAT(tree().Paths(), IsEmpty());
}

TEST_F(OneDriveTest, ALinkToAFolderThatIsGoneCanBeRemoved) {
  fake::Tree& theirs = service().drive(kColleague);
  theirs.PutFolder("project");
  service().AddToMyFiles(kColleague, "project");
  Item added = drive().Child(Top(), "project");
  theirs.RemovePath("project");
  EXPECT_EQ(drive().Delete(Top(), added), AERROR::SUCCESS);
  EXPECT_THAT(tree().Paths(), IsEmpty());
}

TEST_F(OneDriveTest, AListingSkipsAnUnreadableItemButNoPage) {
  for (const char* name : {"a", "b", "c", "d", "e"}) tree().Put(name, "");
  service().SetPageSize(2);
  service().Script({.path = "/children"}, test::EditJson([](fake::Value& page) {
                     page["value"][0].removeMember("name");
                   }));
  service().Script({.path = "/children"}, Fault::Status(429));
  EXPECT_THAT(drive().Names(Top()), ElementsAre("b", "c", "d", "e"));

  std::vector<Item> items;
  service().Script({.path = "/children", .skip = 1}, Fault::Answer({200, {}, "{}"}));
  EXPECT_EQ(drive().List(Top(), &items), AERROR::FAILED);
}

TEST_F(OneDriveTest, OnlyAnEmptyFolderGoesUnlessItsContentIsMeantToo) {
  tree().Put("project/unreadable", "data");
  Item project = drive().Child(Top(), "project");
  EXPECT_EQ(drive().Delete(Top(), project), AERROR::DIR_NOT_EMPTY);
  EXPECT_TRUE(tree().Find("project/unreadable"));
  project.attr |= kAttrWithContent;
  EXPECT_EQ(drive().Delete(Top(), project), AERROR::SUCCESS);
  EXPECT_THAT(tree().Paths(), IsEmpty());
}

TEST_F(OneDriveTest, AFolderIsNotMadeUnderAnotherName) {
  tree().PutFolder("project");
  Item folder = Named("project");
  EXPECT_EQ(drive().CreateFolder(Top(), &folder), AERROR::ALREADY_EXISTS);
  EXPECT_THAT(tree().Paths(), ElementsAre("/project/"));
}

TEST_F(OneDriveTest, ANotebookIsAFolder) {
  tree().Put("notebook/section.one", "notes");
  service().Script({.path = "/children"}, test::EditJson([](fake::Value& page) {
                     page["value"][0].removeMember("folder");
                     page["value"][0]["package"]["type"] = "oneNote";
                   }));
  const Item notebook = drive().Child(Top(), "notebook");
  EXPECT_TRUE(notebook.attr & kAttrFolder);
  EXPECT_THAT(drive().Names(notebook), ElementsAre("section.one"));
}

TEST_F(OneDriveTest, WhatSomebodyElseHasDeletedIsReportedMissing) {
  Item file = drive().Put(Top(), "f", "data");
  tree().RemovePath("f");
  EXPECT_EQ(drive().Move(&file, Top(), Top(), "g"), AERROR::FILE_NOT_FOUND);
  EXPECT_EQ(drive().Delete(Top(), file), AERROR::FILE_NOT_FOUND);
}

TEST_F(OneDriveTest, AThrottledRequestWaitsAsLongAsItIsTold) {
  for (const int status : {429, 503}) {
    service().Script({"PUT"}, Fault::Status(status, {{"Retry-After", "60"}}));
    const auto start = std::chrono::steady_clock::now();
    drive().Put(Top(), std::to_string(status), "data");
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(600));

    const fake::Match creation = {.method = "POST", .times = 10};
    service().Script(creation, Fault::Status(status));
    Item folder = Named("folder");
    EXPECT_EQ(drive().CreateFolder(Top(), &folder), AERROR::TIMEDOUT) << "a refusal";
    service().ClearScript();
  }
}

TEST_F(OneDriveTest, WhatAProgramWaitsForIsNotSentWhileTheServiceWantsAPause) {
  Item file = drive().Put(Top(), "f", "data");
  const Item top = Top();
  const auto rename = [&] {
    file.attr |= kAttrNoLongPause;
    return drive().Move(&file, top, top, "g");
  };
  setenv("TS_RETRY_SECOND_MS", "50", /*replace=*/1);
  const ScopeExit restore([] { setenv("TS_RETRY_SECOND_MS", "10", /*replace=*/1); });
  service().Script({"PATCH"}, Fault::Status(429, {{"Retry-After", "60"}}));
  for (int attempt = 0; attempt < 3; ++attempt) EXPECT_EQ(rename(), AERROR::RETRY);
  EXPECT_EQ(service().Count("PATCH"), 1u);
  EXPECT_TRUE(test::Eventually([&] { return rename() == AERROR::SUCCESS; }));
  EXPECT_EQ(service().Count("PATCH"), 2u);
}

TEST_F(OneDriveTest, AMoveIntoTheRootNamesItsRealId) {
  tree().Put("sub/f", "data");
  const Item sub = Open({"My Drive", "sub"});
  Item file = drive().Child(sub, "f");
  service().Script({"GET", "/drive/root"}, Fault::Status(400));
  EXPECT_EQ(drive().Move(&file, sub, Top(), "f"), AERROR::FAILED);
  EXPECT_EQ(drive().Move(&file, sub, Top(), "f"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("f"), "data");
  EXPECT_EQ(drive().Info(&file), AERROR::SUCCESS);
  EXPECT_THAT(file.parents, ElementsAre(Top().id));
}

TEST_F(OneDriveTest, AMoveThatHasOnlyRenamedTheFileIsNoSuccess) {
  Item file = drive().Put(Top(), "f", "data");
  const Item sub = drive().MakeFolder(Top(), "sub");
  service().Script({"PATCH"}, test::EditJson([&](fake::Value& item) {
                     item["parentReference"]["id"] = tree().root_id();
                   }));
  EXPECT_EQ(drive().Move(&file, Top(), sub, "g"), AERROR::FAILED);

  service().drive(kColleague).PutFolder("project");
  service().Share(kColleague, "project");
  service().ForgetRequests();
  EXPECT_EQ(drive().Move(&file, sub, Open({"Shared with me", "project"}), "g"),
            AERROR::NOT_SUPPORTED);
  EXPECT_EQ(service().Count("PATCH"), 0u);
}

TEST_F(OneDriveTest, ADriveThatTellsNeitherOwnerNorQuotaIsNotFull) {
  service().Script({.path = "/me/drive"}, test::EditJson([](fake::Value& drive) {
                     drive.removeMember("owner");
                     drive.removeMember("quota");
                   }));
  Connect(storage_.Drive());
  EXPECT_EQ(Account(), "OneDrive for Business 1/2251799813685248");
}

TEST_F(OneDriveTest, ALinkLetsAnyoneView) {
  Item file = drive().Put(Top(), "f", "data");
  std::string link;
  ASSERT_EQ(drive()->GetShareableLink(&file, link), AERROR::SUCCESS);
  EXPECT_EQ(link, "https://share.example/anonymous/view/" + file.id);
}

TEST_F(OneDriveTest, BothRenewedTokensServeTheNextMount) {
  test::DriveSpec next = storage_.Drive();
  next.renew = nullptr;
  service().ExpireToken();
  drive().Put(Top(), "f", "data");
  EXPECT_EQ(service().Count("PUT"), 2u);
  for (const char* key : {"access_token", "refresh_token"}) {
    next.stored[key] = drive().host().Stored(key);
  }
  EXPECT_EQ(next.stored["refresh_token"], "refresh-2");
  EXPECT_EQ(test::Connection(next).Connect(), AERROR::SUCCESS);
}

TEST_F(OneDriveTest, SessionsBeginAtFourMiBAndRepeatAThrottledPiece) {
  const std::string content = test::RandomBytes(4 << 20);
  drive().Put(Top(), "small", content.substr(1));
  EXPECT_THAT(Pieces(), IsEmpty());

  service().Script({"PUT", "/upload/"}, Fault::Status(429));
  drive().Put(Top(), "large", content);
  EXPECT_THAT(Pieces(), ElementsAre("bytes 0-4194303/4194304", "bytes 0-4194303/4194304"));
  EXPECT_TRUE(tree().ContentOf("large") == content);
}

TEST_F(OneDriveTest, APieceWhoseAnswerIsLostIsNotTheEndOfALargeUpload) {
  const std::string content = test::RandomBytes(25 << 20);
  const Fault losses[] = {Fault::LostAnswer(),
                          Fault::Rewrite([](fake::Response& answer) { answer = {504}; })};
  for (const Fault& loss : losses) {
    service().ForgetRequests();
    service().Script({.method = "PUT", .path = "/upload/", .skip = 1}, loss);
    const Item file = drive().Put(Top(), std::to_string(&loss - losses), content);
    EXPECT_THAT(Pieces(), testing::SizeIs(4));
    EXPECT_TRUE(tree().ContentOf(file.name) == content);
  }
}

// The host compares what is there.
TEST_F(OneDriveTest, ALargeFileWhoseLastAnswerIsLostIsNotSentAgain) {
  const std::string content = test::RandomBytes(15 << 20);
  Item fresh = Named("new"), known = drive().Put(Top(), "known", "old");
  const struct {
    Item& file;
    size_t requests;
  } cases[] = {{fresh, 3}, {known, 2}};
  for (const auto& [file, requests] : cases) {
    service().ForgetRequests();
    service().Script({.method = "PUT", .path = "/upload/", .skip = 1}, Fault::LostAnswer());
    EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(file.id, tree().IdOf(file.name));
    EXPECT_EQ(service().Count("PUT"), requests);
    EXPECT_TRUE(tree().ContentOf(file.name) == content);
  }
}

// A drive that doesn't know it there could not delete it.
TEST_F(OneDriveTest, ASmallNewFileWhoseAnswerIsLostIsFoundAtOnce) {
  const Fault losses[] = {Fault::LostAnswer(),
                          Fault::Rewrite([](fake::Response& answer) { answer = {504}; })};
  for (const Fault& loss : losses) {
    service().Script({"PUT"}, loss);
    Item file = Named(std::to_string(&loss - losses));
    EXPECT_EQ(drive().Upload(Top(), &file, "data"), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(file.id, tree().IdOf(file.name));
  }
}

TEST_F(OneDriveTest, ALargeFileIsReplacedUnderTheNameThatItHasByNow) {
  const std::string content = test::RandomBytes(4 << 20);
  Item file = drive().Put(Top(), "f", "old");
  tree().MovePath("f", "renamed elsewhere");
  ASSERT_EQ(drive().Upload(Top(), &file, content), AERROR::SUCCESS);
  EXPECT_THAT(tree().Paths(), ElementsAre("/renamed elsewhere"));
  EXPECT_TRUE(tree().ContentOf("renamed elsewhere") == content);
}

TEST_F(OneDriveTest, ALargeFileThatWasDeletedElsewhereIsMadeAnew) {
  const std::string content = test::RandomBytes(15 << 20);
  Item file = drive().Put(Top(), "f", "old");
  tree().RemovePath("f");
  EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::SUCCESS);
  EXPECT_TRUE(tree().ContentOf("f") == content);
}

// The service opens a session only for a name in a folder, and that isn't shared.
TEST_F(OneDriveTest, ALargeFileThatIsSharedAloneGoesUpAtOnce) {
  fake::Tree& theirs = service().drive(kColleague);
  theirs.Put("private/memo", "old");
  service().Share(kColleague, "private/memo");
  const Item shared = Open({"Shared with me"});
  Item memo = drive().Child(shared, "memo");
  const fake::Match session = {"POST", ":/memo:/createUploadSession"};
  const std::pair<fake::Match, Fault> cases[] = {
      {session, Refusal(403, "accessDenied", "Access denied")},
      {session, Refusal(404, "itemNotFound", "Item does not exist")},
      {{.method = "GET"},
       test::EditJson([](fake::Value& item) { item["parentReference"].removeMember("id"); })}};
  for (const auto& [request, answer] : cases) {
    const std::string content = test::RandomBytes(4 << 20, &answer - &cases[0].second);
    service().Script(request, answer);
    EXPECT_EQ(drive().Upload(shared, &memo, content), AERROR::SUCCESS);
    EXPECT_TRUE(theirs.ContentOf("private/memo") == content);
  }
}

TEST_F(OneDriveTest, AFullStorageIsToldInWords) {
  for (const std::string& data : {std::string("small"), test::RandomBytes(4 << 20)}) {
    service().Script({"PUT"}, Refusal(507, "quotaLimitReached", "Your storage is full."));
    Item file = Named("f");
    EXPECT_NE(drive().Upload(Top(), &file, data), AERROR::SUCCESS);
    EXPECT_EQ(drive().message(), "Your storage is full.");
  }
}

// The save of many a program: the new file is made beside the old one, and then gets its name.
TEST_F(OneDriveTest, AnEditSparesTheFileThatHasTakenTheOldOnesName) {
  for (const std::string& data : {std::string("mine"), test::RandomBytes(4 << 20)}) {
    Item file = drive().Put(Top(), "f", "old");
    tree().RemovePath("f");
    tree().Put("f", "theirs");
    EXPECT_EQ(drive().Upload(Top(), &file, data), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(tree().ContentOf("f"), "theirs");
    tree().RemovePath("f");
  }
}

TEST_F(OneDriveTest, ALargeUploadSparesTheFileThatHasGotItsNameMeanwhile) {
  service().Script({"PUT", "/upload/"}, Fault::Before([&] { tree().Put("f", "theirs"); }));
  Item file = Named("f");
  EXPECT_EQ(drive().Upload(Top(), &file, test::RandomBytes(4 << 20)), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(tree().ContentOf("f"), "theirs");
}

TEST_F(OneDriveTest, ALargeUploadSparesWhatSomebodySavesMeanwhile) {
  const std::string content = test::RandomBytes(25 << 20);
  Item file = drive().Put(Top(), "f", "old");
  const fake::Match second_piece = {.method = "PUT", .path = "/upload/", .skip = 1};
  service().Script(second_piece, Fault::Before([&] { tree().Put("f", "theirs"); }));
  EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(tree().ContentOf("f"), "theirs");

  // Nor does the last piece go out again unseen after a pause.
  file = drive().Put(Top(), "busy", "old");
  const fake::Match last_piece = {.method = "PUT", .path = "/upload/", .skip = 2};
  service().Script(last_piece, Fault::Status(429));
  service().ForgetRequests();
  EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::SUCCESS);
  EXPECT_THAT(Pieces(), testing::SizeIs(4));
  service().Script(last_piece, {.before = [&](fake::Request&) { tree().Put("busy", "theirs"); },
                                .instead = fake::Response{429}});
  EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(tree().ContentOf("busy"), "theirs");

  // Another name or folder is no other version.
  file = drive().Child(Top(), "f");
  service().Script(second_piece, Fault::Before([&] { tree().MovePath("f", "g"); }));
  EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::SUCCESS);
  EXPECT_TRUE(tree().ContentOf("g") == content);
}

TEST_F(OneDriveTest, ACancelledUploadWaitsForNoBusyService) {
  const std::string second = getenv("TS_RETRY_SECOND_MS");
  setenv("TS_RETRY_SECOND_MS", "20000", /*replace=*/1);
  const ScopeExit restore([&] { setenv("TS_RETRY_SECOND_MS", second.c_str(), /*replace=*/1); });
  const std::string content = test::RandomBytes(15 << 20);
  const Item old = drive().Put(Top(), "f", "old");
  const fake::Match opening = {.path = "createUploadSession"};
  const fake::Match last_piece = {.method = "PUT", .path = "/upload/", .skip = 1};
  for (const auto& [busy, item] : {std::pair(opening, Named("new")), std::pair(last_piece, old)}) {
    SCOPED_TRACE(busy.path);
    test::Transfer transfer;
    std::jthread user;
    const auto cancel_soon = [&](fake::Request&) {
      user = std::jthread([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        transfer.handle->SetClose();
      });
    };
    service().Script(busy, {.before = cancel_soon, .instead = fake::Response{429}});
    Item file = item;
    const auto begun = std::chrono::steady_clock::now();
    EXPECT_NE(drive().Upload(Top(), &file, content, transfer), AERROR::SUCCESS);
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(10));
  }
  EXPECT_EQ(tree().ContentOf("f"), "old");
}

TEST_F(OneDriveTest, ASessionThatEndsMidwayCostsNobodysSave) {
  Item file = drive().Put(Top(), "f", "old");
  const auto save = [&] { tree().Put("f", "theirs"); };
  service().Script({.method = "PUT", .path = "/upload/", .skip = 1},
                   {.before = [&](fake::Request&) { save(); }, .instead = fake::Response{404}});
  EXPECT_EQ(drive().Upload(Top(), &file, test::RandomBytes(25 << 20)), AERROR::FILE_WRITE_FAILED);
  EXPECT_EQ(tree().ContentOf("f"), "theirs");
}

// Whose a new sign-in is, is asked before anything else. What the service says to that is no answer
// to the request that waits.
TEST_F(OneDriveTest, ARefusedQuestionForTheAccountIsNoWordOnAFile) {
  std::atomic<int> renewals = 0;
  test::DriveSpec spec = storage_.Drive();
  spec.renew = [&](const std::string& sign_in) {
    ++renewals;
    return service().Renew(sign_in);
  };
  Connect(spec);
  Item file = drive().Put(Top(), "f", "data");
  const fake::Match question = {
      .where = [](const fake::Request& request) { return request.path.ends_with("/me/drive"); }};
  const struct {
    int status;
    AERROR result;
    int renewals;
  } cases[] = {{404, AERROR::FAILED, 0}, {403, AERROR::FAILED, 0}, {401, AERROR::SUCCESS, 1}};
  for (const auto& [status, result, expected] : cases) {
    SCOPED_TRACE(status);
    renewals = 0;
    service().Script(question, Fault::Status(status));
    drive()->SetOpt("access_token", service().access_token().c_str());
    EXPECT_EQ(drive().Info(&file), result);
    EXPECT_EQ(drive().Info(&file), AERROR::SUCCESS);
    EXPECT_EQ(renewals, expected);
  }
}

TEST_F(OneDriveTest, ARefusalCountsByItsReason) {
  Item file = drive().Put(Top(), "f", "data");
  const struct {
    int status;
    const char* code;
    AERROR renamed, uploaded;
  } cases[] = {
      {403, "accessDenied", AERROR::ACCESS_DENIED, AERROR::ACCESS_DENIED},
      {423, "accessDenied", AERROR::SHARING_VIOLATION, AERROR::FILE_WRITE_FAILED},  // it is open
      {409, "nameAlreadyExists", AERROR::ALREADY_EXISTS, AERROR::FILE_WRITE_FAILED},
      {400, "invalidRequest", AERROR::FAILED, AERROR::FAILED},
      {403, "activityLimitReached", AERROR::SUCCESS, AERROR::RETRY},
      {500, "generalException", AERROR::SUCCESS, AERROR::RETRY},
      {504, "", AERROR::SUCCESS, AERROR::RETRY},
      {509, "activityLimitReached", AERROR::SUCCESS, AERROR::RETRY},
  };
  for (const auto& [status, code, renamed, uploaded] : cases) {
    SCOPED_TRACE(std::to_string(status) + code);
    const Fault refusal = Refusal(status, code, "in short");
    service().Script({"PATCH"}, refusal);
    EXPECT_EQ(drive().Move(&file, Top(), Top(), "g"), renamed);
    service().Script({"PUT"}, refusal);
    EXPECT_EQ(drive().Upload(Top(), &file, "edited"), uploaded);
  }
  EXPECT_EQ(drive().message(), "in short");
}

TEST_F(OneDriveTest, AddressesThatNeedNoSignInStayOutOfTheLog) {
  drive()->SetOpt("verbose", "on");
  drive().Content(drive().Put(Top(), "f", std::string(4 << 20, 'x')));
  EXPECT_THAT(drive().log(), HasSubstr("uploadUrl"));
  // A personal account's addresses have their permission in the path.
  for (const char* secret : {"anyones-way-in", "/upload/", "/download/"}) {
    EXPECT_THAT(drive().log(), Not(HasSubstr(secret)));
  }
}

TEST_F(OneDriveBusinessTest, ABrokenUploadIsNotInTheWayOfTheNext) {
  const std::string content = test::RandomBytes(4 << 20);
  Item file = Named("f");
  const auto break_off = [&] {
    service().Script({"PUT", "/upload/"}, Fault::Status(400));
    service().Script({"DELETE", "/upload/"}, Fault::Drop());
    EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::FAILED);
  };
  break_off();
  EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::SUCCESS);
  EXPECT_TRUE(tree().ContentOf("f") == content);

  break_off();
  service().Script({"PUT"}, Fault::Status(503));
  EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::RETRY)
      << "who can look first repeats it";
}

TEST_F(OneDriveBusinessTest, AnUploadWhoseAddressWasLostIsNotInTheWayOfTheNext) {
  const std::string content = test::RandomBytes(4 << 20);
  for (Item file : {drive().Put(Top(), "known", "old"), Named("new")}) {
    SCOPED_TRACE(file.name);
    service().Script({"POST", "createUploadSession"}, Fault::LostAnswer());
    EXPECT_NE(drive().Upload(Top(), &file, content), AERROR::SUCCESS);
    EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::SUCCESS);
    EXPECT_TRUE(tree().ContentOf(file.name) == content);
  }
}

TEST_F(OneDriveBusinessTest, ADocumentWhoseSessionsAreDroppedGoesUpAtOnce) {
  const std::string content = test::RandomBytes(4 << 20);
  Item file = drive().Put(Top(), "report.docx", "old");
  service().Script({.method = "PUT", .path = "/upload/", .times = fake::kAlways},
                   Fault::Status(404));
  EXPECT_EQ(drive().Upload(Top(), &file, content), AERROR::SUCCESS);
  EXPECT_TRUE(tree().ContentOf("report.docx") == content);
}

TEST_F(OneDriveBusinessTest, DeletionsAndWhatFollowsThemArrive) {
  const std::string top = tree().Put("top", "").id, deep = tree().Put("sub/deep", "").id;
  const std::string sub = tree().IdOf("sub");
  drive().Names(Open({"My Drive", "sub"}));
  Changes();

  service().SetPageSize(2);
  tree().Remove(top);
  tree().Put("unreadable", "");
  tree().Remove(deep);
  tree().Put("new", "data");
  service().Script({.path = "/delta"}, test::EditJson([](fake::Value& page) {
                     page["value"][2].removeMember("size");
                   }));
  EXPECT_THAT(Changes(), ElementsAre("Removed root " + top, "Removed " + sub + " " + deep,
                                     "Added root new", "Refresh " + sub, "Refresh root"));
  EXPECT_THAT(Changes(), IsEmpty());
}

TEST_F(OneDriveBusinessTest, ASafeSaveElsewhereHasTheFolderListedAnew) {
  const std::string old = tree().Put("doc", "old").id;
  drive().Names(Top());
  Changes();
  tree().Put("doc.tmp", "new");
  tree().MovePath("doc", "doc.bak");
  tree().MovePath("doc.tmp", "doc");
  tree().RemovePath("doc.bak");
  EXPECT_THAT(Changes(), ElementsAre("Added root doc", "Removed root " + old, "Refresh root"));

  // The echo of the drive's own work costs no listing.
  Item own = Open({"My Drive", "doc"});
  ASSERT_EQ(drive().Move(&own, Top(), Top(), "mine"), AERROR::SUCCESS);
  EXPECT_THAT(Changes(), ElementsAre("Added root mine"));
}

TEST_F(OneDriveBusinessTest, PollingOutlivesEveryKindOfFailure) {
  drive().Names(Top());
  service().Script({.path = "/delta"}, Fault::Status(400));
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  ASSERT_TRUE(changes_.Await("Refresh root")) << "nobody knows what happened without a link";

  const std::function<void()> mishaps[] = {
      [&] { service().Script({.path = "/delta", .times = 3}, Fault::Status(400)); },
      [&] {
        service().Script({.path = "/delta"}, Fault::Answer({200, {}, "<html>"}));
      },
      [&] { service().Stop(), service().Start(); },
      [&] { service().ExpireToken(); },
  };
  int count = 0;
  for (const auto& mishap : mishaps) {
    mishap();
    const std::string name = std::to_string(++count);
    tree().Put(name, "");
    ASSERT_TRUE(changes_.Await("Added root " + name));
  }

  changes_.Take();
  service().ExpireDeltaLinks();
  ASSERT_TRUE(changes_.Await("Refresh root"));
  tree().Put("last", "");
  EXPECT_TRUE(changes_.Await("Added root last"));
}

}  // namespace
