// The real mount service, for tests and measurements that use drives as a user does. Only inside
// tests/support/sandbox. A step that can't be done fails the running test.
//
//   test::Service service;
//   const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
//   test::WriteFile(drive / "a.txt", "hello");
//   service.AwaitUpload(drive / "a.txt");
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "common/json_of.h"
#include "connectors/tests/test_host.h"
#include "tests/support/sanitizer_reports.h"
#include "tests/support/support.h"
#include "tests/system/controlled_program.h"

namespace test {

class Storage;

// A "connect" request, as the agent would build it. Each new one has a drive id of its own.
class Drive {
 public:
  Drive(const std::string& name, const DriveSpec& storage);
  // A folder of the local disk.
  Drive(const std::string& name, const std::string& folder);

  // Sets a member of one of the request's objects: With("mount_info", "read_only", true).
  template <class Value>
  Drive With(const char* object, const char* member, const Value& value) const {
    Drive changed = *this;
    changed.request_[object].Insert(member, value);
    return changed;
  }

  const JsonObject& request() const { return request_; }
  std::string name() const { return request_.TextAt("mount_info/name"); }
  std::string path() const { return request_.TextAt("mount_info/osx_mount_path"); }
  std::string operator/(std::string_view inside) const {
    return path() + "/" + std::string(inside);
  }

  bool IsMounted() const;
  // The processes that serve drives of this name, of whatever service, oldest first.
  std::vector<pid_t> Children() const;
  pid_t Child() const;  // The only one.

 private:
  JsonObject request_;
};

// `ts3svc -d`. The logs are printed when the test has failed.
class Service : public ControlledProgram {
 public:
  // Returns when it answers. Its children inherit this process's environment.
  explicit Service(std::string program = BundlePath("Helpers/ts3svc"));
  // Ends it and all drives, also stuck ones, and removes what they have left in the home folder.
  ~Service();

  // The reply's "ret_code".
  int Ask(const JsonObject& request);

  int Connect(const Drive& drive) { return Ask(drive.request()); }
  int Disconnect(const Drive& drive, bool force = false);
  // These two must succeed; Unmount waits until the uploads have ended.
  Drive Mount(const Drive& drive);
  void Unmount(const Drive& drive);

  // Leaves the server frozen, and the upload of a closed file waiting for it.
  void WriteUnsent(Storage& storage, const std::string& path, const std::string& content);
  // The end of the upload of that file, well or not.
  void AwaitUpload(const std::string& path);

  // Mounts, mount points, children and FIFOs that exist, one a line.
  static std::string Leftovers();

 private:
  const SanitizerReports reports_;
};

// Writes a value into the user's ts3svc.ini, or another file beside it.
void SetSetting(const char* section, const char* key, const std::string& value,
                const char* file = "ts3svc.ini");

// The content of every file of that name in the keep folder.
std::vector<std::string> KeptCopies(const std::string& name);

}  // namespace test
