// The Blob connector against Azurite.

#include <thread>

#include "common/folder_content.h"
#include "common/http/curl_impl.h"
#include "common/text.h"
#include "connectors/azure/shared_key.h"
#include "connectors/azure/tests/sign_in.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/endpoints_file.h"
#include "tests/servers/fault_proxy.h"
#include "tests/system/service.h"

namespace {

using fake::Named;
using testing::ElementsAre;
using Item = _FS_FILE_V2;

constexpr long long kBlock = 64 << 20;

class BlobStorage : public test::Storage {
 public:
  BlobStorage() {
    fake::ShortenPauses();
    CURLImpl curl;
    curl.AddQuery("restype", "container");
    Put(curl, "box");
  }

  // Behind the connector's back, and under names that it would not write.
  void PutBlobs(const std::vector<std::string>& names, const CURLImpl::Headers& headers = {}) {
    constexpr size_t kThreads = 8;
    std::vector<std::jthread> threads;
    for (size_t first = 0; first < kThreads; ++first) {
      threads.emplace_back([&, first] {
        CURLImpl curl;
        curl.AddHeader("x-ms-blob-type", "BlockBlob");
        for (const auto& [name, value] : headers) curl.AddHeader(name, value);
        for (size_t n = first; n < names.size(); n += kThreads) {
          Put(curl, "box/" + URLEncode(names[n], /*encode_slash=*/false));
        }
      });
    }
  }

  _CURLRTN Describe(const std::string& path) {
    CURLImpl curl;
    return Send(curl, "HEAD", path);
  }

  void TakeSnapshot(const std::string& path) {
    CURLImpl curl;
    curl.AddQuery("comp", "snapshot");
    Put(curl, path);
  }

  test::DriveSpec Drive() override {
    fake::PublishEndpoint("azure_blob", "http://{account}" + Host());
    return {.library = "azureblob",
            .type = "azure_blob_storage",
            .sign_in = test::AzureSignIn(" peer ", Secret() + "\n")};
  }
  std::string WrongSignIn() override { return test::AzureSignIn("peer", "d3Jvbmc="); }
  std::string Secret() override { return test::kAzuriteKey; }
  std::vector<std::string> WritableFolder() override { return {"box"}; }
  test::FaultProxy& proxy() { return proxy_; }
  // Azurite forgets what it has not saved when it is killed, so only the way to it is cut.
  void Stop() override { proxy_.Stop(); }
  void Start() override { proxy_.Start(); }
  void Freeze() override { proxy_.Freeze(); }
  void Thaw() override { proxy_.Thaw(); }

 private:
  std::string Host() const { return ".localhost:" + std::to_string(proxy_.port()) + "/"; }

  _CURLRTN Send(CURLImpl& curl, const char* method, const std::string& path) {
    curl.SetURL("http://peer" + Host() + path);
    curl.SetRequest(method);
    curl.AddHeader("Content-Type", "");
    curl.AddHeader("x-ms-version", "2017-11-09");
    azure_sign::SharedKey("peer", test::kAzuriteKey).Sign(curl, path, 0);
    return curl.method() == "HEAD" ? curl.PerformHead() : curl.PerformPost({});
  }

  void Put(CURLImpl& curl, const std::string& path) {
    const _CURLRTN answer = Send(curl, "PUT", path);
    ASSERT_TRUE(answer.Succeeded()) << path << ": " << answer.Body();
  }

  test::Server server_{test::ServerKind::kAzurite};
  test::FaultProxy proxy_{server_.port()};
};

class AzureBlobTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(drive_.Connect(), AERROR::SUCCESS);
    box_ = drive_.Child(drive_.Root(), "box");
  }

  BlobStorage storage_;
  test::Connection drive_{storage_.Drive()};
  Item box_;
};

TEST_F(AzureBlobTest, AFolderOfMoreThanOnePageIsListedWhole) {
  std::vector<std::string> names;
  for (int n = 0; n < 5003; ++n) names.push_back("a +&%ä/" + std::to_string(n) + " +&%ä");
  storage_.PutBlobs(names);
  EXPECT_EQ(drive_.Names(drive_.Child(box_, "a +&%ä")).size(), 5003u);
}

// Azurite's pages cannot be made small, and it takes minutes to move a full one.
TEST(AzureBlobPages, FolderMovesAndDeletesTakeEveryPageOnce) {
  fake::ShortenPauses();
  fake::Running<fake::Service> service;
  fake::PublishEndpoint("azure_blob", service.url() + "/");
  service.OpenRoute("GET", "/{*}", [](const fake::Request& request) {
    const bool first = request.Query("marker") != "2+/=";
    return fake::Response::Xml(
               "<EnumerationResults><Blobs><Blob>" +
               fake::Element("Name", first ? "dir/one" : "dir/two") + "</Blob></Blobs>" +
               fake::Element("NextMarker", first ? "2+/=" : "") + "</EnumerationResults>")
        .With("x-ms-request-id", "1");
  });
  service.OpenRoute("", "/{*}", [](const fake::Request&) {
    return fake::Response{202, {{"x-ms-copy-status", "success"}, {"x-ms-request-id", "1"}}};
  });
  test::Connection drive({"azureblob", "azure_blob_storage", test::AzureSignIn("peer", "a2V5")});
  ASSERT_EQ(drive.Connect(), AERROR::SUCCESS);
  Item box, folder;
  box.id = "box";
  for (const bool move : {true, false}) {
    folder.id = "box/dir";
    folder.attr = kAttrFolder | kAttrWithContent;
    service.ForgetRequests();
    service.Script({.method = "GET", .skip = 1}, fake::Fault::Status(move ? 429 : 503));
    EXPECT_EQ(move ? drive.Move(&folder, box, box, "new") : drive.Delete(box, folder),
              AERROR::SUCCESS);
    std::vector<std::string> deleted;
    for (const auto& request : service.Requests("DELETE")) deleted.push_back(request.path);
    EXPECT_THAT(deleted, ElementsAre("/box/dir/one", "/box/dir/two"));
    EXPECT_EQ(service.Count("PUT", "/box/new/"), move ? 2u : 0u);
  }
}

TEST_F(AzureBlobTest, ABackslashOrALastDotDoesNotMoveAFileOntoItself) {
  const Item folder = drive_.MakeFolder(box_, "a");
  Item file = drive_.Put(folder, "b", "data");
  EXPECT_EQ(drive_.Move(&file, folder, box_, "a\\b"), AERROR::INVALID_NAME);
  EXPECT_EQ(drive_.Move(&file, folder, folder, "b."), AERROR::INVALID_NAME);
  EXPECT_EQ(drive_.Content(drive_.Child(folder, "b")), "data");
}

TEST_F(AzureBlobTest, FilesOnBothSidesOfTheBlockSizeComeBack) {
  const std::string bytes = test::RandomBytes(kBlock + 1);
  for (const long long size : {kBlock - 1, kBlock + 1}) {
    const Item file = drive_.Put(box_, "f", bytes.substr(0, size));
    EXPECT_EQ(drive_.log().find("comp=blocklist") != std::string::npos, size > kBlock);
    EXPECT_TRUE(drive_.Content(file) == bytes.substr(0, size));
    std::string end;
    EXPECT_EQ(drive_.Read(file, size - 10, 10, &end), AERROR::SUCCESS);
    EXPECT_EQ(end, bytes.substr(size - 10, 10));
  }
}

TEST_F(AzureBlobTest, ASaveKeepsTheTypeAndTheNotesOfABlob) {
  const CURLImpl::Headers noted = {{"Cache-Control", "no-cache"},
                                   {"Content-Disposition", "inline"},
                                   {"Content-Language", "de"},
                                   {"Content-Type", "text/html; charset=UTF-8"},
                                   {"x-ms-meta-Reviewed_by", "Tess, Box 7"},
                                   {"x-ms-meta-Reviewed2", "no"}};
  CURLImpl::Headers headers;
  for (const auto& [name, value] : noted) {
    headers[(name.starts_with("x-ms-") ? "" : "x-ms-blob-") + name] = value;
  }
  storage_.PutBlobs({"page"}, headers);
  for (const long long size : {kBlock - 1, kBlock + 1}) {
    drive_.Put(box_, "page", std::string(size, 'A'));
    const _CURLRTN blob = storage_.Describe("box/page");
    for (const auto& [name, value] : noted) EXPECT_EQ(blob.Header(name), value) << name;
    EXPECT_THAT(*blob.headers, testing::HasSubstr("x-ms-meta-Reviewed_by"));
  }
}

TEST_F(AzureBlobTest, ASaveKeepsTheEncodingOnlyOfContentThatHasIt) {
  const std::string packed = "\x1F\x8B\x08 packed";
  const struct {
    const char* encoding;
    std::string content;
    const char* kept;
  } cases[] = {
      {"gzip", packed, "gzip"}, {"gzip", "plain", ""}, {"gzip", "", ""}, {"br", packed, ""}};
  for (const auto& [encoding, content, kept] : cases) {
    storage_.PutBlobs({"page"}, {{"x-ms-blob-content-encoding", encoding}});
    const Item page = drive_.Put(box_, "page", content);
    EXPECT_EQ(storage_.Describe("box/page").Header("Content-Encoding"), kept) << content;
    EXPECT_EQ(drive_.Content(page), content);
  }
}

TEST_F(AzureBlobTest, ASaveByRenameKeepsTheTypeToo) {
  storage_.PutBlobs({"page"}, {{"x-ms-blob-content-type", "text/x-page"}});
  test::Service service;
  const test::Drive mounted = service.Mount(test::Drive("Work", storage_.Drive()));
  const auto saved =
      test::Shell("cd '" + mounted / "box" + "' && echo new > page.part && mv page.part page");
  EXPECT_EQ(saved.status, 0) << saved.output;
  service.Unmount(mounted);
  EXPECT_EQ(storage_.Describe("box/page").Header("Content-Type"), "text/x-page");
  EXPECT_EQ(drive_.Content(drive_.Child(box_, "page")), "new\n");
  EXPECT_THAT(drive_.Names(box_), ElementsAre("page"));
}

TEST_F(AzureBlobTest, ABlobWithSnapshotsSaysWhyItStays) {
  Item file = drive_.Put(box_, "f", "data");
  storage_.TakeSnapshot("box/f");
  EXPECT_EQ(drive_.Delete(box_, file), AERROR::SHARING_VIOLATION);
  EXPECT_THAT(drive_.message(), testing::HasSubstr("snapshots"));
  EXPECT_EQ(drive_.Move(&file, box_, box_, "g"), AERROR::SHARING_VIOLATION);
  EXPECT_THAT(drive_.message(), testing::HasSubstr("snapshots"));
  EXPECT_THAT(drive_.Names(box_), ElementsAre("f"));
}

TEST_F(AzureBlobTest, AnUploadSparesWhatSomebodySavesMeanwhile) {
  for (const long long size : {kBlock - 1, kBlock + 1}) {
    const std::string ours(size, 'A');
    Item file = Named(std::to_string(size));
    UPLOAD_FLAG flag = UPLOAD_FLAG::kNewName;
    const auto upload = [&](const test::Transfer& transfer) {
      return drive_.Upload(box_, &file, ours, transfer, flag);
    };
    // A colleague's arrives while ours is on its way.
    const test::Transfer raced = {.on_piece = [&](long long offset) {
      if (offset == 0) drive_.Put(box_, file.name, "theirs");
      return AERROR::SUCCESS;
    }};
    EXPECT_EQ(upload(raced), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(drive_.Content(drive_.Child(box_, file.name)), "theirs");
    ASSERT_EQ(drive_.Delete(box_, drive_.Child(box_, file.name)), AERROR::SUCCESS);
    EXPECT_EQ(upload({}), AERROR::SUCCESS);

    flag = UPLOAD_FLAG::kFileSystem;
    EXPECT_EQ(upload(raced), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(drive_.Content(drive_.Child(box_, file.name)), "theirs");
    EXPECT_EQ(upload({}), AERROR::SUCCESS);
  }
}

TEST_F(AzureBlobTest, AMoveKnowsItsOwnCopyWhenTheAnswerWasLost) {
  Item file = drive_.Put(box_, "f", "data");
  drive_.Put(box_, "g", "data");
  EXPECT_EQ(drive_.Move(&file, box_, box_, "g"), AERROR::SUCCESS);
  EXPECT_THAT(drive_.Names(box_), ElementsAre("g"));
}

TEST_F(AzureBlobTest, WhatSomebodySavesWhileAFileIsCopiedStays) {
  Item file = drive_.Put(box_, "f", "ours");
  const size_t before = storage_.proxy().Requests().size();
  storage_.proxy().Script({"ok", "held"});  // The copy's answer, after a look at the file.
  std::jthread colleague([&] {
    EXPECT_TRUE(test::Eventually([&] { return storage_.proxy().Requests().size() == before + 2; }));
    storage_.PutBlobs({"f"});
    storage_.proxy().Script({});
  });
  EXPECT_EQ(drive_.Move(&file, box_, box_, "g"), AERROR::TIMEDOUT);
  colleague.join();
  EXPECT_EQ(drive_.Content(drive_.Child(box_, "f")), "");
  EXPECT_EQ(drive_.Content(drive_.Child(box_, "g")), "ours");
}

TEST_F(AzureBlobTest, TwoUploadsOfOneFileNeverMix) {
  // When A has sent its first block, B sends its first and is then cancelled.
  const auto at_second_block = [](std::function<AERROR()> act) {
    return test::Transfer{
        .on_piece = [act](long long offset) { return offset == kBlock ? act() : AERROR::SUCCESS; }};
  };
  const std::string a(kBlock + 1, 'A'), b(kBlock + 1, 'B');
  Item ours = Named("f"), theirs = Named("f");
  const auto interleave = [&] {
    EXPECT_NE(drive_.Upload(box_, &theirs, b, at_second_block([] { return AERROR::CANCEL; })),
              AERROR::SUCCESS);
    return AERROR::SUCCESS;
  };
  ASSERT_EQ(drive_.Upload(box_, &ours, a, at_second_block(interleave)), AERROR::SUCCESS);
  EXPECT_TRUE(drive_.Content(ours) == a);
}

TEST_F(AzureBlobTest, AFolderWithoutAMarkerIsFoundAndKeepsItsTime) {
  storage_.PutBlobs({"plain/deep/f", "plainer"});
  const Item listed = drive_.Child(box_, "plain");
  ASSERT_TRUE(test::Eventually([start = time(nullptr)] { return time(nullptr) > start; }));
  EXPECT_EQ(drive_.Child(box_, "plain").mtime, listed.mtime);
  const std::pair<const char*, AERROR> cases[] = {{"box/plain", AERROR::SUCCESS},
                                                  {"box/plai", AERROR::FILE_NOT_FOUND},
                                                  {"gone/plain", AERROR::FILE_NOT_FOUND},
                                                  {"gone", AERROR::FILE_NOT_FOUND}};
  for (const auto& [id, result] : cases) {
    Item folder = listed;
    folder.id = id;
    EXPECT_EQ(drive_.Info(&folder), result) << id;
    EXPECT_EQ(folder.mtime, listed.mtime);
  }
}

TEST_F(AzureBlobTest, OtherToolsMarkersGoWithTheirFolder) {
  storage_.PutBlobs({"top/", "top/a/", "top/a/f", "top/a//odd"});
  const Item top = drive_.Child(box_, "top");
  Item folder = drive_.Child(top, "a");
  const Item namesake = drive_.Put(top, "a", "a file of the folder's name");
  EXPECT_THAT(drive_.Names(top), ElementsAre("a", "a"));
  EXPECT_THAT(drive_.Names(folder), ElementsAre("f"));
  ASSERT_EQ(drive_.Move(&folder, top, top, "b"), AERROR::SUCCESS);
  EXPECT_THAT(drive_.Names(top), ElementsAre("a", "b"));
  EXPECT_EQ(drive_.Delete(top, folder), AERROR::DIR_NOT_EMPTY) << "no listing shows odd";
  const Item odd = {{.id = folder.id + "//odd", .attr = kAttrFile}};
  EXPECT_EQ(drive_.Delete(folder, odd), AERROR::SUCCESS);
  EXPECT_EQ(drive_.Delete(top, folder), AERROR::DIR_NOT_EMPTY);
  folder.attr |= kAttrWithContent;
  ASSERT_EQ(drive_.Delete(top, folder), AERROR::SUCCESS);
  EXPECT_THAT(drive_.Names(top), ElementsAre("a"));
  EXPECT_EQ(drive_.Content(namesake), "a file of the folder's name");
}

TEST_F(AzureBlobTest, AStubStandsForItsFolderAndGoesWithIt) {
  storage_.PutBlobs({"top", "top/full"}, {{"x-ms-meta-hdi_isfolder", "true"}});
  storage_.PutBlobs({"top/empty"}, {{"x-ms-meta-Hdi_isfolder", "true"}});
  storage_.PutBlobs({"top/full/f"});
  Item top = drive_.Child(box_, "top"), empty = drive_.Child(top, "empty");
  EXPECT_EQ(empty.attr, kAttrFolder);
  EXPECT_EQ(drive_.Info(&empty), AERROR::SUCCESS);
  EXPECT_THAT(drive_.Names(top), ElementsAre("empty", "full"));

  const Item taken = drive_.Put(box_, "taken", "theirs");
  EXPECT_EQ(drive_.Move(&top, box_, box_, "taken"), AERROR::FAILED);
  EXPECT_EQ(drive_.Content(taken), "theirs");
  ASSERT_EQ(drive_.Delete(box_, taken), AERROR::SUCCESS);

  ASSERT_EQ(drive_.Move(&top, box_, box_, "new"), AERROR::SUCCESS);
  EXPECT_THAT(drive_.Names(box_), ElementsAre("new"));
  EXPECT_THAT(drive_.Names(top), ElementsAre("empty", "full"));
  Item full = drive_.Child(top, "full");
  EXPECT_THAT(drive_.Names(full), ElementsAre("f"));
  full.attr |= kAttrWithContent;
  ASSERT_EQ(drive_.Delete(top, full), AERROR::SUCCESS);
  EXPECT_THAT(drive_.Names(top), ElementsAre("empty"));
  ASSERT_EQ(drive_.Delete(box_, top), AERROR::SUCCESS);
  EXPECT_THAT(drive_.Names(box_), testing::IsEmpty());
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "AzureBlob",
                       .start = test::Starts<BlobStorage>,
                       .slow_to_start = true,
                       .forbidden_in_names = "\\"});
