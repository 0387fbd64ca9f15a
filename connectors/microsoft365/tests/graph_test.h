#pragma once

#include "common/text_result.h"
#include "connectors/microsoft365/tests/storages.h"

namespace test {

template <class Storage>
class GraphTest : public fake::CloudTest<Storage> {
 protected:
  using Item = _FS_FILE_V2;

  // Lists its way down from the root.
  Item Open(const std::vector<std::string>& names) {
    Item item = this->root_;
    for (const std::string& name : names) item = this->drive().Child(item, name);
    return item;
  }
  // The folder that shows the fake's own tree.
  Item Top() { return Open(this->storage_.WritableFolder()); }

  // Signs in anew with these options, given as {"name": value}.
  void Reconnect(const std::string& options) {
    DriveSpec spec = this->storage_.Drive();
    spec.options = FormValues(options);
    this->Connect(spec);
  }

  // One pass, on this thread.
  std::vector<std::string> Changes() {
    EXPECT_EQ(this->drive()->GetChanges(&this->changes_, nullptr), AERROR::SUCCESS);
    return this->changes_.Take();
  }

  // "name used/total"
  std::string Account() {
    std::string user;
    unsigned long long total = 0, used = 0;
    const auto get = [&](char* buf, int* len) { return this->drive()->GetUserInfo(buf, len); };
    EXPECT_EQ(ReceiveText(get, &user), AERROR::SUCCESS);
    EXPECT_EQ(this->drive()->GetQuota(&total, &used), AERROR::SUCCESS);
    return user + " " + std::to_string(used) + "/" + std::to_string(total);
  }

  // The "Content-Range" of every piece that was sent.
  std::vector<std::string> Pieces() {
    std::vector<std::string> ranges;
    for (const auto& request : this->service().Requests("PUT", "/upload/")) {
      ranges.push_back(request.Header("Content-Range"));
    }
    return ranges;
  }
};

// Changes the JSON of an answer on its way.
inline fake::Fault EditJson(std::function<void(fake::Value&)> edit) {
  return fake::Fault::Rewrite([edit](fake::Response& response) {
    fake::Value json = fake::Parse(response.body);
    edit(json);
    response.body = fake::ToText(json);
  });
}

}  // namespace test
