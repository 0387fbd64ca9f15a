#include <algorithm>

#include "common/crypto.h"
#include "connectors/tests/conformance.h"
#include "tests/support/support.h"

namespace test {
namespace {
std::map<std::string, std::shared_ptr<Storage>> g_shared_storages;
}

void PrintTo(const ConformanceRow& row, std::ostream* out) { *out << row.name; }

void ConformanceFixture::TearDownTestSuite() { g_shared_storages.clear(); }

void ConformanceFixture::SetUp() {
  storage_ = g_shared_storages[row().name];
  if (!storage_) storage_ = row().start();
  if (row().slow_to_start) g_shared_storages[row().name] = storage_;

  connection_ = std::make_unique<Connection>(storage_->Drive());
  ASSERT_EQ(connection_->Connect(), AERROR::SUCCESS);
  Item parent = connection_->Root();
  for (const std::string& name : storage_->WritableFolder()) {
    parent = connection_->Child(parent, name);
    folder_path_ += name + "/";
  }
  const std::string name = "work-" + NewUUID().substr(0, 8);
  connection_->MakeFolder(parent, name);
  folder_ = connection_->Child(parent, name);
  folder_path_ += name;
}

std::vector<std::string> ConformanceFixture::AwkwardNames() const {
  // Neighbours are here on purpose: one decoding or cut too many turns a name into another.
  std::vector<std::string> names = {"a b.txt",
                                    "a%20b.txt",
                                    "a+b.txt",
                                    "a",
                                    "a;b.txt",
                                    "a#b",
                                    "a?b=c&d",
                                    "100%",
                                    "it's",
                                    "q\"u",
                                    "<x>",
                                    "-rf",
                                    ".hidden",
                                    "[x]{y}",
                                    "a:b",
                                    "a\\b",
                                    "a*",
                                    "grüße 日本語 😀.txt",
                                    std::string(200, 'n')};
  std::erase_if(names, [&](const std::string& name) {
    return name.find_first_of(row().forbidden_in_names) != name.npos;
  });
  std::ranges::sort(names);
  return names;
}

}  // namespace test
