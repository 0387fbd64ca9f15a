// Joins a fake and a connector: for the conformance suite, and for the connector's own tests.
#pragma once

#include <gmock/gmock.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "common/closed_folder.h"
#include "connectors/tests/conformance.h"
#include "connectors/tests/fake/recorded_changes.h"
#include "connectors/tests/fake/service.h"
#include "tests/support/support.h"

namespace fake {

// Makes a second of the connectors' pauses (retries, polls, renewals) last 10 ms.
inline void ShortenPauses() { setenv("TS_RETRY_SECOND_MS", "10", /*replace=*/0); }

// A running fake as the far side of a drive that signs in with its tokens:
//
//   struct BoxStorage : fake::FakeStorage<fake::Box> {
//     BoxStorage() : FakeStorage("box", "box") {}
//   };
template <class Module>
class FakeStorage : public test::Storage {
 public:
  // `args` are the module's.
  template <class... Args>
  FakeStorage(std::string library, std::string type, Args&&... args)
      : library_(std::move(library)),
        type_(std::move(type)),
        service_(std::forward<Args>(args)...) {
    ShortenPauses();
  }

  Module& service() { return service_; }

  test::DriveSpec Drive() override {
    return {.library = library_, .type = type_, .sign_in = service_.SignInText()};
  }
  std::string WrongSignIn() override { return R"({"results":{"access_token":"wrong"}})"; }
  std::string Secret() override { return service_.access_token(); }
  void Stop() override { service_.Stop(); }
  void Start() override { service_.Start(); }
  void Freeze() override { service_.Freeze(); }
  void Thaw() override { service_.Thaw(); }
  bool RefuseNext(int status) override {
    service_.Script({}, Fault::Status(status));
    return true;
  }
  bool AnswerChange(int status, bool done) override {
    const auto answer = [=](Response& response) { response = {status}; };
    service_.Script(Change(), done ? Fault::Rewrite(answer) : Fault::Status(status));
    return true;
  }
  bool RefuseWhileSomebodySaves(const std::string& folder, const std::string& name) override {
    Fault busy = Busy();
    busy.before = [=, this](Request&) { SaveTheirs(folder, name); };
    service_.Script(Change(), std::move(busy));
    return true;
  }

 protected:
  virtual Match Change() const {
    return {.where = [](const Request& request) {
      return request.method != "GET" && request.method != "HEAD";
    }};
  }
  virtual Fault Busy() const { return Fault::Status(429); }
  virtual void SaveTheirs(const std::string& folder, const std::string& name) {
    Tree& tree = service_.tree();
    for (const Item& item : tree.Below(tree.root_id())) {
      if (item.folder && item.name == folder) tree.AddFile(item.id, name, "theirs");
    }
  }

 private:
  const std::string library_;
  const std::string type_;
  Running<Module> service_;
};

// For a row of the conformance suite: `upload` is the request that stores a small file, and `look`,
// where there is one, that by which the connector finds it all the same.
template <class Storage>
std::function<void(test::Storage&)> LosesAnswerTo(const Match& upload,
                                                  const std::optional<Match>& look = {}) {
  return [=](test::Storage& storage) {
    auto& service = static_cast<Storage&>(storage).service();
    service.Script(upload, Fault::LostAnswer());
    if (look) service.Script(*look, Fault::Drop());
  };
}

// A fixture with a fake and a connector that is signed in to it, and whose host renews tokens.
template <class Storage>
class CloudTest : public testing::Test {
 protected:
  using Item = _FS_FILE_V2;

  void SetUp() override { Connect(storage_.Drive()); }

  // Replaces the connector, as a new mount does.
  void Connect(const test::DriveSpec& spec) {
    connection_.reset();
    connection_ = std::make_unique<test::Connection>(spec);
    if (!spec.renew) {
      connection_->host().renew = [this](const std::string&) { return service().SignInText(); };
    }
    ASSERT_EQ(connection_->Connect(), AERROR::SUCCESS);
    root_ = connection_->Root();
  }

  // For fakes that share for reading what has "read_only" among its `extra`.
  void ExpectRecordsTellWhatMayOnlyBeRead() {
    const auto close = [](fake::Item& item) { item.extra["read_only"]; };
    tree().Edit(tree().PutFolder("theirs").id, close);
    tree().Edit(tree().Put("f", "theirs").id, close);
    EXPECT_TRUE(drive().Child(root_, "theirs").attr & kAttrTakesNoFiles);
    EXPECT_TRUE(drive().Child(root_, "f").attr & kAttrTakesNoChanges);
    EXPECT_FALSE(drive().MakeFolder(root_, "mine").attr & kAttrTakesNoFiles);
    EXPECT_FALSE(drive().Put(root_, "g", "mine").attr & kAttrTakesNoChanges);
  }

  auto& service() { return storage_.service(); }
  Tree& tree() { return service().tree(); }
  test::Connection& drive() { return *connection_; }

  Storage storage_;
  RecordedChanges changes_;  // outlives the connector
  std::unique_ptr<test::Connection> connection_;
  Item root_;
};

// The record that a host hands over to upload or create something new.
inline _FS_FILE_V2 Named(const std::string& name) {
  _FS_FILE_V2 record;
  record.name = name;
  return record;
}

}  // namespace fake
