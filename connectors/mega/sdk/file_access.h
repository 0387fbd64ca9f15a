// For our addition to the MEGA SDK: the SDK's way to the local disk, replaced by one that touches
// no file. Built into the SDK, the two classes derive from its FileAccess and FileSystemAccess.
#pragma once

#include <memory>
#include <string>

#include "connectors/mega/sdk/callback_data.h"

namespace mega {

// The source of one upload. Its reads go through the callback.
class TessaraFileAccess {
 public:
  void set_tsfile(int64_t size, int64_t mtime, TSReadCallback read, void* context) {
    data_ = {size, mtime, read, context};
  }
  bool callback_fed() const { return data_.read != nullptr; }

  bool sysstat(int64_t* mtime, int64_t* size) const {
    *mtime = data_.mtime;
    *size = data_.size;
    return true;
  }

  // All of the bytes, or a failure.
  bool sysread(char* buffer, unsigned size, int64_t position) const {
    return data_.read && data_.context && data_.read(buffer, position, size, data_.context) == size;
  }

  bool fopen(std::string* /*name*/, bool /*read*/, bool /*write*/, void* /*folder*/) {
    return true;
  }
  bool sysopen(bool /*async*/) { return true; }
  void sysclose() {}
  bool fwrite(const char* /*data*/, unsigned /*size*/, int64_t /*position*/) { return true; }
  bool asyncavailable() const { return false; }
  void asyncsysopen(void* /*request*/) {}
  void asyncsysread(void* /*request*/) {}
  void asyncsyswrite(void* /*request*/) {}
  void updatelocalname(std::string* /*name*/) {}

 private:
  TSData data_;
};

// The SDK may believe that it has changed the disk; nothing happens there.
class TSFileSystemAccess {
 public:
  using Path = std::string*;

  std::unique_ptr<TessaraFileAccess> newfileaccess(bool /*follow_links*/) const {
    return std::make_unique<TessaraFileAccess>();
  }
  std::nullptr_t newdiraccess() const { return nullptr; }
  std::nullptr_t newdirnotify(Path, Path) const { return nullptr; }
  bool issyncsupported(Path) const { return false; }
  bool getextension(Path, char* /*extension*/, size_t /*capacity*/) const { return false; }
  size_t lastpartlocal(Path) const { return 0; }

  bool getsname(Path, Path) const { return true; }
  bool renamelocal(Path, Path) const { return true; }
  bool copylocal(Path, Path) const { return true; }
  bool rmdirlocal(Path) const { return true; }
  bool unlinklocal(Path) const { return true; }
  bool mkdirlocal(Path) const { return true; }
  bool setmtimelocal(Path, int64_t /*mtime*/) const { return true; }
  bool chdirlocal(Path) const { return true; }
  bool expanselocalpath(Path, Path) const { return true; }

  void addevents(void* /*waiter*/, int /*flags*/) const {}
  void tmpnamelocal(Path) const {}
  void path2local(Path, Path) const {}
  void local2path(Path, Path) const {}
  void statsid(std::string* /*id*/) const {}
  void osversion(std::string* /*version*/) const {}
};

}  // namespace mega
