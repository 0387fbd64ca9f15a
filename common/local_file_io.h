#pragma once

#include <sys/stat.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/host_interfaces.h"
#include "platform/unique_fd.h"

// The local end of one transfer: a connector's sink or source over one file. Every request goes to
// its own offset, since connectors repeat requests. Thread-safe. See local_transfer.h for its use.
class LocalFileIo final : public IFetchCallback, public ICacheIO {
 public:
  // Makes or empties the file.
  [[nodiscard]] bool OpenForWriting(const std::string& path);
  // Regular files only.
  [[nodiscard]] bool OpenForReading(const std::string& path);
  // False when written bytes may be lost. A second call does nothing.
  [[nodiscard]] bool Close();

  // Once a bound handle is closed, every request fails.
  void BindHandle(std::shared_ptr<_FS_HANDLE> handle);

  // When it was opened.
  long long size() const;
  // Whether a file that is open for reading has another size or time than when it was opened.
  bool HasChanged() const;
  // The errno of the last write that has failed; 0 for none.
  int write_error() const { return write_error_; }
  // How far the file is written without a gap.
  long long received() const;

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override;
  // Hands out no bytes of a file that has changed, so no server completes a torn copy.
  AERROR Read(_READDATA* request) override;
  AERROR Write(_WRITEDATA* request) override;

 private:
  bool Open(const std::string& path, int flags);
  bool Usable() const;
  bool Differs() const;

  mutable std::mutex mutex_;
  platform::UniqueFd file_;
  struct stat opened_ = {};
  std::atomic<int> write_error_ = 0;
  long long received_ = 0;
  long long flush_begun_ = 0;  // Up to here.
  std::vector<std::shared_ptr<_FS_HANDLE>> handles_;
};
