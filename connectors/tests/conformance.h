// The suite that every connector must pass. A connector joins in its own test program, which
// depends on `connector_conformance`:
//
//   CONNECTOR_CONFORMANCE({.name = "Apache", .start = test::Starts<ApacheStorage>});
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "connectors/tests/test_host.h"

namespace test {

// A running server or fake, and the way to it.
class Storage {
 public:
  virtual ~Storage() = default;

  virtual DriveSpec Drive() = 0;
  // A sign-in text that the server refuses; empty where there is no sign-in.
  virtual std::string WrongSignIn() = 0;
  // The password, key or token of Drive(), which must show in no log.
  virtual std::string Secret() = 0;
  // The names that lead from the root to an existing folder that takes files and folders.
  virtual std::vector<std::string> WritableFolder() { return {}; }

  // Stop cuts every connection and refuses new ones until Start; the files stay. Between Freeze and
  // Thaw nothing is answered. They are also called from inside a transfer.
  virtual void Stop() = 0;
  virtual void Start() = 0;
  virtual void Freeze() = 0;
  virtual void Thaw() = 0;
  // The next request, whatever it is, is refused with this status. False where the server can't be
  // made to.
  virtual bool RefuseNext(int /*status*/) { return false; }
  // The next change is answered with this status, whether `done` or not.
  virtual bool AnswerChange(int /*status*/, bool /*done*/) { return false; }
  // The service is too busy for the next change, and at that moment somebody saves "theirs" under
  // the name in the folder, which is the only one called so.
  virtual bool RefuseWhileSomebodySaves(const std::string& /*folder*/,
                                        const std::string& /*name*/) {
    return false;
  }
};

template <class T>
std::unique_ptr<Storage> Starts() {
  return std::make_unique<T>();
}

struct ConformanceRow {
  std::string name;  // Letters and digits.
  std::function<std::unique_ptr<Storage>()> start;
  std::function<void(Storage&)> lose_answer;  // To the next upload, which it stores. May be empty.
  bool slow_to_start = false;                 // Then all tests of a process share one storage.
  bool full_size = false;  // Mounted, it is also tried with 2,000 files and 256 MiB.

  // What the service lacks.
  bool has_server = true;   // Without one there is nothing to stop or freeze.
  bool moves_files = true;  // Otherwise a rename or move must fail and change nothing.
  bool moves_folders = true;
  bool uploads_in_place = false;   // A broken upload may spoil the old content.
  std::string forbidden_in_names;  // Characters.
};

void PrintTo(const ConformanceRow& row, std::ostream* out);

// Gives each test a signed-in connection and an empty folder of its own.
class ConformanceFixture : public testing::TestWithParam<ConformanceRow> {
 public:
  static void TearDownTestSuite();

 protected:
  using Item = Connection::Item;

  void SetUp() override;
  const ConformanceRow& row() const { return GetParam(); }
  std::vector<std::string> AwkwardNames() const;

  std::shared_ptr<Storage> storage_;
  std::unique_ptr<Connection> connection_;
  Item folder_;
  std::string folder_path_;  // Of that folder, below the drive's root.
};

// The connector, called directly.
class Conformance : public ConformanceFixture {
 public:
  // Defined beside the tests, so that the linker takes them from the library.
  static std::vector<ConformanceRow> Rows(std::vector<ConformanceRow> rows);
};

// The connector behind a drive that the real service has mounted.
class MountedConformance : public ConformanceFixture {
 public:
  static std::vector<ConformanceRow> Rows(std::vector<ConformanceRow> rows);
};

}  // namespace test

#define CONNECTOR_CONFORMANCE(...)                       \
  namespace test {                                       \
  TS_CONFORMANCE_SUITE(Conformance, __VA_ARGS__);        \
  TS_CONFORMANCE_SUITE(MountedConformance, __VA_ARGS__); \
  }                                                      \
  static_assert(true)

#define TS_CONFORMANCE_SUITE(Suite, ...)                                           \
  INSTANTIATE_TEST_SUITE_P(, Suite, testing::ValuesIn(Suite::Rows({__VA_ARGS__})), \
                           testing::PrintToStringParamName())
