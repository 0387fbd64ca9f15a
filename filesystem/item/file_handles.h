// The open handles of one node. Thread-safe.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/records.h"
#include "filesystem/base/lazy.h"

class FileOperation;
class OpenLookup;

// Whoever opens a handle fills it in before another thread gets to see it.
struct _FS_HANDLE_EXT : _FS_HANDLE {
  _FS_HANDLE_EXT() { position = -1; }  // Until a transfer starts.

  unsigned long long id = 0;            // What the kernel knows it by.
  std::shared_ptr<FileOperation> node;  // Lives at least as long as its handles.
  std::string process;                  // Who opened it.
  pid_t opener = 0;                     // That very process.
  std::string path;                     // The exact path of the open.
  std::atomic<long long> upload_read_mark = -1;
  // An upload's: it waits for an answer alone. Once closed, it reads none of the content any more.
  std::atomic<bool> only_asks = false;
  std::atomic<int> open_flags = 0;

  std::shared_ptr<OpenLookup> lookup;  // The question that its open has put to the server, if any.
  std::atomic<bool> unconfirmed = false;  // Opened for writing although the server didn't answer.
  std::atomic<bool> has_read = false;
  std::atomic<bool> has_written = false;
  std::atomic<bool> reads_past_cache = false;  // That can't hold the file.
  // The file has become another version since: nothing more is read or written through it.
  std::atomic<bool> stale = false;
  std::atomic<bool> failure_told = false;
  std::atomic<long long> silent_until_ms = 0;  // By the steady clock; see ReadFile.
};

class FileHandles {
 public:
  FileHandles();
  virtual ~FileHandles() = default;

  virtual std::string BuildPath(char separator) = 0;  // For the log.

  // Different for every node of the process, and after OutdateHandles.
  unsigned long long GetIno() const { return ino_; }

  // An open handle for reading that is on no table.
  static std::shared_ptr<_FS_HANDLE_EXT> NewHandle() { return std::make_shared<_FS_HANDLE_EXT>(); }
  std::shared_ptr<_FS_HANDLE_EXT> OpenHandle(_FS_HANDLE::Kind kind,
                                             std::shared_ptr<FileOperation> node,
                                             std::string process = {},
                                             std::shared_ptr<OpenLookup> lookup = {});

  // Null unless that is a handle of this node that has not been through CloseHandle.
  std::shared_ptr<_FS_HANDLE_EXT> GetHandle(const _FS_HANDLE* handle) const;
  // Stops the handle's transfers and takes it off the table. Does nothing a second time.
  void CloseHandle(const _FS_HANDLE* handle);
  void CloseAllHandles();
  // The file is another version now: makes stale the handles that know of the old one, if only
  // its size. `content_seen`: the kernel may have pages of it.
  void OutdateHandles(bool content_seen);
  // Whether its program can't write the file any more: the last other handle that it writes through
  // is stale. Earlier ones may be another process's, as a program is known by its name.
  bool HasMissedVersion(const _FS_HANDLE_EXT& handle) const;

  // Those of queued uploads count too. Takes no lock.
  bool ExistWriteHandle() const { return write_count_ != 0; }
  bool HasHandles() const;  // On the table.
  // Whether a handle is on the table that has not been cancelled.
  virtual bool HasAnyOpened();

 private:
  struct Table {
    std::mutex lock;
    std::vector<std::shared_ptr<_FS_HANDLE_EXT>> handles;
  };

  std::atomic<unsigned long long> ino_;
  std::atomic<long long> write_count_ = 0;
  Lazy<Table> table_;
};
