// Plays the host of a connector: loads its plug-in from the bundle and calls it as a drive does.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/json_object.h"
#include "common/protocol.h"
#include "tests/support/recording_log.h"

namespace test {

// All that a drive's record says about its storage.
struct DriveSpec {
  std::string library;                        // "webdav" for libstore_webdav
  std::string type;                           // "dav"
  std::string sign_in = "{}";                 // connect_info
  std::string options = "{}";                 // option_info
  std::string root_path;                      // Not handed over when empty.
  std::map<std::string, std::string> stored;  // protocol_info
  // See Host::renew. For connectors that have their tokens renewed in order to sign in.
  std::function<std::string(const std::string& sign_in)> renew = {};
};

// {"url":"x"} becomes {"values":{"url":{"id":"url","value":"x"}}}, as a form hands it back.
std::string FormValues(const std::string& flat_json);

class Plugin {
 public:
  // Throws when it can't be loaded. The library stays loaded until the process ends.
  explicit Plugin(const std::string& library);

  template <class Function>
  Function* Export(const char* name) const {
    return reinterpret_cast<Function*>(Symbol(name));
  }

 private:
  void* Symbol(const char* name) const;
  void* handle_;
};

// The stored configuration and the renewal of sign-ins. Thread-safe.
class Host final : public IProtocolManager, public IProtocolAuth {
 public:
  explicit Host(std::map<std::string, std::string> stored = {}) : stored_(std::move(stored)) {}

  std::string Stored(const std::string& key) const;

  // Turns a sign-in text into one with fresh tokens; empty to refuse. Set it before Connect.
  // Without it, and for kUnanswered, nobody could be asked.
  std::function<std::string(const std::string& sign_in)> renew;
  static constexpr char kUnanswered[] = "unanswered";

  AERROR CheckValidation(const char*, char*, int*) override { return AERROR::SUCCESS; }
  AERROR WriteConfiguration(const char* pid, const char* key, const char* value, bool) override;
  AERROR ReadConfiguration(const char* pid, const char* key, char* buf, int* len) override;
  char* ValidateCredential(IProtocol_V2*, const char* sign_in_json) override;
  void FreeBuffer(char* text) override;

 private:
  mutable std::mutex mutex_;
  std::map<std::string, std::string> stored_;
};

// Lets a test step into a download or upload.
struct Transfer {
  std::shared_ptr<_FS_HANDLE> handle = std::make_shared<_FS_HANDLE>();
  // Called with the offset of each piece before it moves; a failure is the piece's result.
  std::function<AERROR(long long offset)> on_piece;
  std::string* time = nullptr;  // Of a download: the file's is asked for, and may be told.
};

// One connector, set up but not yet signed in. Operations may run side by side. They check on the
// way what every connector owes its host, such as pieces in order and inside the range.
// The plug-in's log is printed when the test has failed.
class Connection {
 public:
  using Item = _FS_FILE_V2;

  explicit Connection(const DriveSpec& drive);
  ~Connection();

  IProtocol_V2* operator->() const { return protocol_.get(); }
  Host& host() { return host_; }
  const Plugin& plugin() const { return plugin_; }
  std::string log() const;      // Everything that the plug-in has logged, at every level.
  std::string message() const;  // The connector's text for the last operation that gave one.

  AERROR Connect();
  Item Root();

  AERROR List(const Item& folder, std::vector<Item>* items);
  AERROR Info(Item* item);
  AERROR Read(const Item& file, long long offset, long long length, std::string* data,
              const Transfer& transfer = {});
  // `file` has the name; to overwrite, it is the existing item.
  AERROR Upload(const Item& folder, Item* file, const std::string& data,
                const Transfer& transfer = {}, UPLOAD_FLAG flag = UPLOAD_FLAG::kFileSystem);
  AERROR CreateFolder(const Item& parent, Item* folder);
  // Rename, Move or MoveDir, whichever a drive would call.
  AERROR Move(Item* item, const Item& from, const Item& to, const std::string& name);
  AERROR Delete(const Item& folder, Item item);

  // The same for steps that must succeed: a failure fails the test.
  std::vector<std::string> Names(const Item& folder);  // Sorted.
  Item Child(const Item& folder, const std::string& name);
  std::string Content(const Item& file);
  Item Put(const Item& folder, const std::string& name, const std::string& data);
  Item MakeFolder(const Item& parent, const std::string& name);

 private:
  AERROR Call(const std::function<AERROR(char** msg)>& call);

  const DriveSpec drive_;
  const Plugin plugin_;
  const std::shared_ptr<RecordingLog> log_;
  Host host_;
  std::shared_ptr<IProtocol_V2> protocol_;
  mutable std::mutex mutex_;
  std::string message_;
};

}  // namespace test
