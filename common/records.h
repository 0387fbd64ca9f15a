// The records that hosts, connectors and the cache hand to each other.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

struct IFetch;

// Bits of an item's `attr`.
enum FILE_ATTRIBUTE : unsigned {
  kAttrFile = 0x1,
  kAttrFolder = 0x2,
  kAttrHidden = 0x8,  // Set by the file system only.
  kAttrClearedByWrite = 0x10,
  kAttrRoot = 0x20,
  kAttrOfflineOnly = 0x100,   // Set by the file system only: the item never goes to the server.
  kAttrMustBeNew = 0x400,     // Of a move's record: what has its name by now is to stay.
  kAttrNoLongPause = 0x4000,  // Of a call's record: somebody waits for it (see IProtocol_V2).
  kAttrUnreported = 0x8000,   // A folder that the connector's change reports do not cover.
};

struct _FS_FILE_V1 {
  std::string id;  // The server path, where a connector addresses by path.
  unsigned attr = 0;
  long long size = 0;
  std::string ctime, atime, mtime;  // RFC 3339; empty when the server does not tell.
  std::string name;
  std::string ctx;  // The connector's own; hosts hand it back unread.
};

// One remote item.
struct _FS_FILE_V2 : _FS_FILE_V1 {
  std::vector<std::string> parents;
  std::string parent;
};

using ProgressCallback = void (*)(long long total, long long done, double speed, void* context);

// One open file or transfer, always held by std::shared_ptr. Closing it, from any thread, stops
// every transfer that runs with it.
struct _FS_HANDLE {
  enum Kind : unsigned { kRead = 1, kWrite = 2 };
  enum State : int { kOpen = 1, kClosed = 3 };

  bool IsOpened() const { return state < kClosed; }
  void SetClose() {
    may_be_heard_out = false;
    state = kClosed;
  }
  // The same, but for an upload of which nothing is left on this computer. The server carries that
  // out, whatever becomes of the connection, so it goes on to the answer, and reads nothing more.
  void SetCloseUnlessSent() {
    may_be_heard_out = true;
    state = kClosed;
  }
  // For whoever makes the transfer: whether it is to end now.
  bool EndsTransfer(bool is_sent) {
    if (IsOpened()) return false;
    const bool goes_on = is_sent && may_be_heard_out;
    if (goes_on) is_heard_out = true;
    return !goes_on;
  }
  bool IsHeardOut() const { return is_heard_out && may_be_heard_out; }

  unsigned kind = kRead;
  std::atomic<int> state = kOpen;
  std::atomic<bool> may_be_heard_out = false, is_heard_out = false;
  // The offset that the transfer has reached. A connector sets `kNothingStored` after an upload of
  // which the server has surely taken nothing.
  std::atomic<long long> position = 0;
  static constexpr long long kNothingStored = -2;
  ProgressCallback progress = nullptr;
  void* progress_context = nullptr;
  std::string context;  // Handed to the connector.
};

// One read from a cache object or an upload source.
struct _READDATA {
  enum Flags : unsigned { kWholeFile = 1 };

  char* buffer = nullptr;
  long long offset = 0;
  long long length = 0;
  long long done = 0;  // Set by the callee.
  std::shared_ptr<_FS_HANDLE> handle;
  long long file_size = 0;
  IFetch* fetch = nullptr;       // Where missing bytes come from; may be null.
  long long wait_budget_ms = 0;  // How long nothing may come; 0 or less means no limit.
  unsigned flags = 0;
};

// One write to a cache object.
struct _WRITEDATA {
  const char* buffer = nullptr;
  long long offset = 0;
  long long length = 0;
  long long done = 0;  // Set by the callee.
  std::shared_ptr<_FS_HANDLE> handle;
  long long file_size = 0;  // After the write.
  IFetch* fetch = nullptr;
  long long timeout_ms = 0;
};

// Who asks for an upload.
enum class UPLOAD_FLAG : int {
  kFileSystem = 0,  // ALREADY_EXISTS over another version than `ctx` names, where that is compared.
  kBrowser = 1,     // Over any. Also for the file system, where the server refuses in vain.
  kNewName = 2,  // For a new name: ALREADY_EXISTS if it is taken, where the server can see to that.
};

// A download reaches its sink in pieces of at most this size.
inline constexpr long long kFetchPieceSize = 512 * 1024;
