#include "common/folder_content.h"
#include "common/json_of.h"
#include "common/learned_features.h"
#include "connectors/b2/tests/fake_b2.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/rclone.h"
#include "tests/system/service.h"

namespace {

using fake::Fault;
using fake::Named;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr size_t kPart = 1000;

std::string SignIn(const fake::B2::Key& key) {
  return test::FormValues(
      JsonOf({{"account_id", key.id}, {"application_key", key.secret}}).ToText());
}

struct B2Storage : fake::FakeStorage<fake::B2> {
  B2Storage() : FakeStorage("b2", "backblazeb2") {}

  test::DriveSpec Drive() override {
    test::DriveSpec spec = FakeStorage::Drive();
    spec.sign_in = SignIn(service().key());
    return spec;
  }
  std::string WrongSignIn() override { return SignIn({service().key().id, "wrong"}); }
  std::string Secret() override { return service().key().secret; }
  std::vector<std::string> WritableFolder() override { return {"box"}; }

 protected:
  // All its calls are POST.
  fake::Match Change() const override {
    return {.where = [](const fake::Request& request) {
      return request.path.find("/b2_upload_") != std::string::npos ||
             request.path.find("/b2_delete_") != std::string::npos;
    }};
  }
  void SaveTheirs(const std::string& folder, const std::string& name) override {
    service().Put(folder + "/" + name, "theirs");
  }
};

class B2Test : public fake::CloudTest<B2Storage> {
 protected:
  void SetUp() override {
    service().SetPartSize(kPart);
    CloudTest::SetUp();
    box_ = drive().Child(root_, "box");
    service().ForgetRequests();
  }

  size_t Calls(const std::string& function) { return service().Count("", "/b2_" + function); }

  Item box_;
};

TEST(FakeB2, ServesAnIndependentClient) {
  fake::Running<fake::B2> b2;
  b2.SetPageSize(2);
  const fake::Rclone rclone(b2, "type = b2\naccount = " + b2.key().id + "\nkey = " +
                                    b2.key().secret + "\nupload_cutoff = 5M\nchunk_size = 5M");
  const auto run = [&](const std::string& arguments) {
    const platform::ToolResult result = rclone.Run(arguments);
    EXPECT_EQ(result.status, 0) << "rclone " << arguments << "\n" << result.output;
    return result.output;
  };
  const test::TempDir in;
  const std::string large = test::RandomBytes(11 << 20);
  test::WriteFile(in / "a b+ä.bin", large);
  test::WriteFile(in / "sub/deep.txt", "deep");
  for (const char* version : {"first", "second version"}) {
    test::WriteFile(in / "note.txt", version);
    run("copy --size-only " + in.path() + " remote:box/work");
  }
  EXPECT_TRUE(b2.Contents("work/a b+ä.bin") == std::vector{large});
  EXPECT_EQ(b2.Count("POST", "/b2_upload_part"), 3u);
  EXPECT_THAT(b2.Contents("work/note.txt"), ElementsAre("first", "second version"));
  EXPECT_EQ(run("lsf remote:box/work"), "a b+ä.bin\nnote.txt\nsub/\n");
  EXPECT_EQ(run("cat --offset 7 --count 4 remote:box/work/note.txt"), "vers");
  run("deletefile remote:box/work/note.txt");
  EXPECT_EQ(run("lsf remote:box/work"), "a b+ä.bin\nsub/\n");
  run("purge remote:box");
  run("mkdir remote:new");
  EXPECT_EQ(run("lsf remote:"), "new/\nother/\n");
}

TEST_F(B2Test, AnOldTokenCostsOneAuthorisationAndAMissingRightNone) {
  service().ExpireTokens();
  const Item file = drive().Put(box_, "f", "data");
  service().ExpireTokens();
  EXPECT_EQ(drive().Content(file), "data");
  EXPECT_EQ(Calls("authorize_account"), 2u);

  test::DriveSpec spec = storage_.Drive();
  spec.sign_in = SignIn(service().MakeKey({"box"}));
  Connect(spec);
  service().ForgetRequests();
  Item bucket = Named("forbidden");
  EXPECT_EQ(drive().CreateFolder(root_, &bucket), AERROR::ACCESS_DENIED);
  EXPECT_EQ(Calls("authorize_account"), 0u);
}

TEST_F(B2Test, AKeyThatWasDeletedIsNotTriedAgain) {
  test::DriveSpec deleted = storage_.Drive();
  deleted.sign_in = storage_.WrongSignIn();
  EXPECT_EQ(test::Connection(deleted).Connect(), AERROR::ACCESS_DENIED);
  for (const char* code : {"unauthorized", "bad_auth_token"}) {
    service().ExpireTokens();
    service().Script({.path = "authorize", .times = 9},
                     Fault::Answer(fake::Response::Json(fake::Object({{"code", code}}), 401)));
    service().ForgetRequests();
    Item file = Named("f");
    EXPECT_EQ(drive().Upload(box_, &file, "data"), AERROR::AUTH_FAILED) << code;
    EXPECT_EQ(Calls("authorize_account"), 1u) << code;
    service().ForgetRequests();
    EXPECT_EQ(drive().Upload(box_, &file, "data"), AERROR::AUTH_FAILED);
    EXPECT_EQ(service().Count(), 0u);
    service().ClearScript();
    drive()->SetOpt("password", service().key().secret.c_str());
    drive().Put(box_, code, "data");
  }
}

TEST_F(B2Test, AMountedDriveTakesANewKeyOnlyForItsOwnPlace) {
  const struct {
    fake::B2::Key key;
    AERROR result;
  } cases[] = {{service().MakeKey({"box"}, "team/"), AERROR::AUTH_FAILED},
               {service().MakeKey({"box", "other"}), AERROR::SUCCESS}};
  for (const auto& [key, result] : cases) {
    service().ExpireTokens();
    drive()->SetOpt("password", (key.id + ':' + key.secret).c_str());
    Item file = Named("f");
    EXPECT_EQ(drive().Upload(box_, &file, "data"), result) << key.id;
  }
}

TEST_F(B2Test, ARefusalCountsByItsReason) {
  const struct {
    int status;
    const char* code;
    AERROR result;
  } cases[] = {{500, "internal_error", AERROR::RETRY},
               {504, "", AERROR::RETRY},
               {403, "access_denied", AERROR::ACCESS_DENIED},
               {403, "storage_cap_exceeded", AERROR::FAILED}};
  Item file = drive().Put(box_, "f", "old");
  for (const auto& [status, code, result] : cases) {
    const auto refusal = fake::Object({{"code", code}, {"message", "Why it is so."}});
    service().Script({.path = "get_upload_url"},
                     Fault::Answer(fake::Response::Json(refusal, status)));
    EXPECT_EQ(drive().Upload(box_, &file, "data"), result) << code;
  }
  EXPECT_EQ(drive().message(), "Why it is so.");

  std::vector<Item> items;
  const auto refusal = fake::Object({{"code", "unauthorized"}, {"message", "No right to list."}});
  service().Script({.path = "list_file_names"}, Fault::Answer(fake::Response::Json(refusal, 401)));
  EXPECT_EQ(drive().List(box_, &items), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().message(), "No right to list.");
}

TEST_F(B2Test, ALimitedKeyGivesADriveOfWhatItMaySee) {
  for (const char* name : {"top", "team/f", "team/log-1", "team/log-2/f", "team/sub/f"}) {
    service().Put(name, "data");
  }
  struct Case {
    std::vector<std::string> buckets;
    const char* prefix;
    std::vector<std::string> roots, in_box;
    const char* storable;
  };
  const Case cases[] = {{{"box"}, "", {"box"}, {"team", "top"}, "new"},
                        {{"box", "other"}, "", {"box", "other"}, {"team", "top"}, "new"},
                        {{"box"}, "team/", {"box"}, {"f", "log-1", "log-2", "sub"}, "new"},
                        {{}, "team/", {"box", "other"}, {"f", "log-1", "log-2", "sub"}, "new"},
                        {{"box"}, "team/log-", {"box"}, {"log-1", "log-2"}, "log-3"},
                        {{"box"}, "none/", {"box"}, {}, "new"}};
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    test::DriveSpec spec = storage_.Drive();
    spec.sign_in = SignIn(service().MakeKey(c.buckets, c.prefix));
    Connect(spec);
    EXPECT_EQ(drive().Names(root_), c.roots);
    Item box = drive().Child(root_, "box");
    EXPECT_EQ(drive().Info(&box), AERROR::SUCCESS);
    EXPECT_EQ(drive().Names(box), c.in_box);
    Item folder = drive().MakeFolder(box, c.storable);
    EXPECT_EQ(drive().Content(drive().Put(folder, "f", "new")), "new");
    folder.attr |= kAttrWithContent;
    EXPECT_EQ(drive().Delete(box, folder), AERROR::SUCCESS);
    if (*c.prefix) {
      EXPECT_EQ(drive().Delete(root_, box), AERROR::ACCESS_DENIED);
    }
  }
  EXPECT_EQ(service().Names().size(), 5u);
}

TEST_F(B2Test, NamesThatB2WouldRefuseAreRefusedAtOnce) {
  const std::string step(250, 'a');
  Item deep = box_;
  deep.id += "/" + step + "/" + step + "/" + step + "/" + step;
  const std::pair<Item, std::string> names[] = {
      {box_, step + "a"}, {box_, "a\nb"}, {box_, "a\x7F"}, {deep, std::string(21, 'a')}};
  for (const auto& [folder, name] : names) {
    Item file = Named(name), made = Named(name);
    EXPECT_EQ(drive().Upload(folder, &file, "data"), AERROR::INVALID_NAME);
    EXPECT_EQ(drive().CreateFolder(folder, &made), AERROR::INVALID_NAME);
  }
  EXPECT_EQ(service().Count(), 0u);
  drive().Put(deep, std::string(20, 'a'), "data");
  drive().Put(box_, step, "data");
}

TEST_F(B2Test, ListsInPagesWithoutPlaceholdersOrMarkers) {
  for (int n = 0; n < 2500; ++n) service().Put("d/" + std::to_string(n), "");
  for (const char* hidden : {"d/.bzEmpty", "d/", "d//odd"}) service().Put(hidden, "");
  const Item folder = drive().Child(box_, "d");
  service().ForgetRequests();
  EXPECT_EQ(drive().Names(folder).size(), 2500u);
  EXPECT_EQ(Calls("list_file_names"), 3u);

  // A listing that is cut short must not pass for a complete one.
  std::vector<Item> items;
  service().Script({.skip = 1}, Fault::Answer({200, {}, "{}"}));
  EXPECT_EQ(drive().List(folder, &items), AERROR::FAILED);
}

// Such as "copy", and whatever may be added.
TEST_F(B2Test, AFileMayHaveComeAboutInAnyWay) {
  service().Put("f", "data");
  service().Script({.path = "list_file_names"}, Fault::Rewrite([](fake::Response& response) {
                     response.body.replace(response.body.find("upload\""), 6, "copy");
                   }));
  EXPECT_EQ(drive().Content(drive().Child(box_, "f")), "data");
}

TEST_F(B2Test, AFolderExistsThroughWhatIsBelowIt) {
  service().Put("a/b/notes.bzEmpty", "not a placeholder");
  Item folder = drive().Child(drive().Child(box_, "a"), "b");
  EXPECT_EQ(drive().Info(&folder), AERROR::SUCCESS);
  EXPECT_EQ(folder.name, "b");
  EXPECT_THAT(drive().Names(folder), ElementsAre("notes.bzEmpty"));
}

// Listings are asked for by POST, like changes, of which a busy answer leaves the outcome open.
TEST_F(B2Test, AFreeNameIsKnownAlsoAfterABusyAnswer) {
  Item folder = box_, file = Named("f");
  folder.id += "/d";
  service().Script({.path = "list_file_names"}, Fault::Status(503));
  EXPECT_EQ(drive().Info(&folder), AERROR::FILE_NOT_FOUND);
  service().Script({.path = "list_file_names"}, Fault::Status(503));
  EXPECT_EQ(drive().Upload(box_, &file, "data"), AERROR::SUCCESS);
}

TEST_F(B2Test, OnlyFilesAboveThePartSizeGoUpInParts) {
  const std::tuple<size_t, size_t, size_t> part_size_file_size_parts[] = {
      {kPart, kPart, 0}, {kPart, kPart + 1, 2}, {kPart, kPart * 5 / 2, 3}, {0, kPart, 0}};
  for (const auto& [part_size, size, parts] : part_size_file_size_parts) {
    service().SetPartSize(part_size);
    Connect(storage_.Drive());
    service().ForgetRequests();
    const std::string content = test::RandomBytes(size);
    EXPECT_TRUE(drive().Content(drive().Put(box_, "f", content)) == content);
    service().Discard("f");
    EXPECT_EQ(Calls("upload_part/"), parts);
    EXPECT_EQ(Calls("upload_file/"), parts ? 0u : 1u);
  }
}

TEST_F(B2Test, PartsGrowWithAFileThatWouldHaveTooMany) {
  service().SetPartSize(1);
  Connect(storage_.Drive());
  const std::string content = test::RandomBytes(10'001);
  EXPECT_TRUE(drive().Content(drive().Put(box_, "f", content)) == content);
}

TEST_F(B2Test, ASpentAddressCostsALargeFileOnePartOrAFewFreshStarts) {
  const std::string content = test::RandomBytes(kPart * 5 / 2);
  const auto third = [](const fake::Request& part) {
    return part.Header("X-Bz-Part-Number") == "3";
  };
  Item file = Named("f");
  for (const int status : {401, 503}) {
    service().ForgetRequests();
    service().Script({.times = 4, .where = third}, Fault::Status(status));
    // The account's token, which the finish needs, is simply renewed.
    service().Script({.path = "finish"}, Fault::Before([&] { service().ExpireTokens(); }));
    EXPECT_EQ(drive().Upload(box_, &file, content), AERROR::SUCCESS);
    EXPECT_EQ(Calls("upload_part/"), 3u + 4);
    EXPECT_EQ(Calls("get_upload_part_url"), 1u + 4);
    EXPECT_EQ(Calls("start_large_file"), 1u);
  }
  service().Script({.where = third}, Fault::Drop());
  EXPECT_EQ(drive().Upload(box_, &file, content), AERROR::SUCCESS);

  service().ForgetRequests();
  service().Script({.times = fake::kAlways, .where = third}, Fault::Status(503));
  EXPECT_EQ(drive().Upload(box_, &file, content), AERROR::FAILED);
  EXPECT_EQ(Calls("start_large_file"), 5u);
  EXPECT_EQ(service().UnfinishedFiles(), 0u);
  EXPECT_TRUE(service().Contents("f") == std::vector(3, content));
}

TEST_F(B2Test, ALargeUploadSparesWhatSomebodySavesMeanwhile) {
  const std::string content = test::RandomBytes(kPart * 3);
  const auto save = [&](fake::Request&) { service().Put("f", "theirs"); };
  // While the parts go up, or while the service is too busy to put them together.
  const std::pair<fake::Match, Fault> moments[] = {
      {{.path = "upload_part/", .skip = 1}, {.before = save}},
      {{.path = "finish"}, {.before = save, .instead = fake::Response{503}}}};
  for (const auto& [moment, fault] : moments) {
    for (const bool is_new : {true, false}) {
      Item file = is_new ? Named("f") : drive().Put(box_, "f", "old");
      service().Script(moment, fault);
      EXPECT_EQ(drive().Upload(box_, &file, content), AERROR::ALREADY_EXISTS);
      EXPECT_EQ(service().Contents("f").back(), "theirs");
      EXPECT_EQ(service().UnfinishedFiles(), 0u);
      if (is_new) {
        EXPECT_EQ(file.id, drive().Child(box_, "f").id) << "the host compares them";
      }
      service().Discard("f");
    }
  }
  Item file = drive().Put(box_, "f", "old");
  service().Script({.path = "finish"}, Fault::Status(503));
  EXPECT_EQ(drive().Upload(box_, &file, content), AERROR::SUCCESS);
}

TEST_F(B2Test, ASpentAddressIsReplacedFourTimesAtMost) {
  Item file = Named("f");
  for (const int status : {401, 408, 500, 503}) {
    for (const int times : {4, 5}) {
      service().ForgetRequests();
      service().Script({.path = "upload_file/", .times = times}, Fault::Status(status));
      EXPECT_EQ(drive().Upload(box_, &file, "data"), times == 4 ? AERROR::SUCCESS : AERROR::FAILED);
      EXPECT_EQ(Calls("get_upload_url"), 5u);
    }
  }
}

TEST_F(B2Test, ADeleteTakesAllVersionsAndTheCurrentOneLast) {
  service().SetPageSize(2);
  for (const char* content : {"1", "2", "3"}) service().Put("a.txt", content);
  service().Put("a.txt.bak", "stays");
  const Item file = drive().Child(box_, "a.txt");
  service().Script({.path = "delete_file_version", .skip = 1}, Fault::Status(400));
  EXPECT_EQ(drive().Delete(box_, file), AERROR::FAILED);
  EXPECT_THAT(service().Contents("a.txt"), ElementsAre("2", "3"));
  EXPECT_EQ(drive().Delete(box_, file), AERROR::SUCCESS);
  EXPECT_THAT(service().Names(), ElementsAre("a.txt.bak"));
}

TEST_F(B2Test, AFolderWithFilesThatNoListingShowsIsNotDeleted) {
  for (const std::string hidden : {"d//f", "d/./f", "d/sub/../f", "d/full/"}) {
    service().Put(hidden, "theirs");
    for (const char* mark : {"d/", "d/sub/"}) service().Put(mark, "");  // another tool's
    Item folder = box_;
    folder.id += "/d";
    EXPECT_EQ(drive().Delete(box_, folder), AERROR::DIR_NOT_EMPTY) << hidden;
    EXPECT_THAT(service().Contents(hidden), ElementsAre("theirs"));
    service().Discard(hidden);
    EXPECT_EQ(drive().Delete(box_, folder), AERROR::SUCCESS) << hidden;
  }
}

TEST_F(B2Test, FoldersAreDeletedOnlyWhenAllowedAndBucketsWhenEmpty) {
  for (const char* name : {"d", "d/.bzEmpty", "d/sub/f", "d/sub/f", "d2/f"})
    service().Put(name, "");
  service().SetPageSize(2);
  Item folder = box_;
  folder.id += "/d";
  EXPECT_EQ(drive().Delete(box_, folder), AERROR::DIR_NOT_EMPTY);
  folder.attr |= kAttrWithContent;
  EXPECT_EQ(drive().Delete(box_, folder), AERROR::SUCCESS);
  EXPECT_THAT(service().Names(), ElementsAre("d", "d2/f"));

  test::DriveSpec spec = storage_.Drive();
  spec.options = test::FormValues(R"({"enable_delete_folder":false})");
  Connect(spec);
  EXPECT_EQ(drive()->GetFeature() & ~kFeatureLineMoves, 0x320140u);
  EXPECT_EQ(drive().Delete(box_, drive().Child(box_, "d2")), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().Delete(root_, box_), AERROR::FAILED);
  EXPECT_THAT(service().Names(), ElementsAre("d", "d2/f"));

  Item bucket = drive().MakeFolder(root_, "new");
  EXPECT_EQ(drive().Info(&bucket), AERROR::SUCCESS);
  EXPECT_THAT(drive().Names(bucket), IsEmpty());
  EXPECT_EQ(drive().Delete(root_, bucket), AERROR::SUCCESS);
  EXPECT_EQ(drive().Info(&bucket), AERROR::FILE_NOT_FOUND);
}

// B2 renames nothing, but many programs save in no other way.
TEST(MountedB2, ADocumentIsSavedByRename) {
  B2Storage storage;
  storage.service().Put("doc", "old");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  for (const std::string version : {"first", "second"}) {
    test::WriteFile(drive / "box/doc.new", version);
    service.AwaitUpload(drive / "box/doc.new");
    EXPECT_EQ(std::rename((drive / "box/doc.new").c_str(), (drive / "box/doc").c_str()), 0);
    EXPECT_EQ(test::ReadFile(drive / "box/doc"), version);
  }
  service.Unmount(drive);
  EXPECT_THAT(storage.service().Contents("doc"), ElementsAre("old", "first", "second"));
  EXPECT_THAT(storage.service().Names(), ElementsAre("doc"));
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "B2",
                       .start = test::Starts<B2Storage>,
                       .lose_answer = fake::LosesAnswerTo<B2Storage>(
                           {.path = "upload_file/"},
                           fake::Match{.path = "list_file_names", .skip = 1}),
                       .moves_files = false,
                       .moves_folders = false});
