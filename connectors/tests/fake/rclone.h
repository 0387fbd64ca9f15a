#pragma once

#include <string>

#include "connectors/tests/fake/any_host.h"
#include "connectors/tests/fake/service.h"
#include "tests/support/support.h"

namespace fake {

// rclone as a second client of a fake. Fake and connector are written from the same reading of a
// service's documentation; a client by other authors shows where that reading is wrong.
class Rclone {
 public:
  // `settings`: the lines of the remote "remote:" in rclone's configuration, such as "type = box".
  // The service's current token is added.
  Rclone(Service& service, const std::string& settings);

  // Run("lsf remote:"). The arguments go through a shell.
  platform::ToolResult Run(const std::string& arguments) const;

  // Makes folders, uploads, lists in pages, overwrites, reads whole and in a range, moves and
  // deletes below `folder` ("" or "bucket/"), and compares with the service's tree after each step.
  void ExpectEverydayWork(const std::string& folder = "") const;

 private:
  Service& service_;
  AnyHost proxy_;
  const test::TempDir files_;
};

}  // namespace fake
