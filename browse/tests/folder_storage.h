#pragma once

#include "connectors/tests/conformance.h"
#include "tests/support/support.h"

namespace test {

// A folder of the local disk.
class FolderStorage : public Storage {
 public:
  DriveSpec Drive() override { return {"localdisk", "localdisk", "{}", "{}", folder_.path()}; }
  std::string WrongSignIn() override { return {}; }
  std::string Secret() override { return {}; }
  void Stop() override {}
  void Start() override {}
  void Freeze() override {}
  void Thaw() override {}

  const TempDir& folder() const { return folder_; }

 private:
  TempDir folder_;
};

}  // namespace test
