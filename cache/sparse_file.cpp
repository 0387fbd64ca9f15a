#include "cache/sparse_file.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "common/log.h"
#include "platform/disk.h"

namespace cache {

int SparseFile::Read(Range range, char* buffer) {
  Range on_disk;
  Descriptor file;
  {
    std::lock_guard lock(mutex_);
    on_disk = range.Within({0, length_});
    if (!on_disk.empty() && !(file = OpenLocked())) return errno;
  }
  if (file) {
    const long long count = platform::ReadAt(file->get(), buffer, on_disk.length(), on_disk.begin);
    if (count < 0) return errno;
    if (count < on_disk.length()) return EIO;
  }
  std::memset(buffer + on_disk.length(), 0, range.length() - on_disk.length());
  return 0;
}

int SparseFile::Write(Range range, const char* data) {
  const Descriptor file = Open();
  if (!file) return errno;
  const int error = platform::WriteAt(file->get(), data, range.length(), range.begin);
  if (range.end <= length_) return error;
  if (!error) {
    length_ = range.end;
  } else if (ftruncate(file->get(), length_) != 0) {
    TS_LOG(ERROR, kLogCache, "Cannot take back a failed write: %s", std::strerror(errno));
    length_ = std::max<long long>(length_, lseek(file->get(), 0, SEEK_END));
  }
  return error;
}

int SparseFile::Punch(Range range) {
  range = range.Within({0, length_});
  if (range.empty()) return 0;
  const Descriptor file = Open();
  return file ? platform::PunchHole(file->get(), range.begin, range.length()) : errno;
}

int SparseFile::SetLength(long long length) {
  if (length == length_) return 0;
  const Descriptor file = Open();
  if (!file || ftruncate(file->get(), length) != 0) return errno;
  length_ = length;
  return 0;
}

std::string SparseFile::Path() {
  std::lock_guard lock(mutex_);
  return OpenLocked() && access(path_.c_str(), F_OK) == 0 ? path_ : std::string();
}

Descriptor SparseFile::Hold() {
  std::lock_guard lock(mutex_);
  // Without a file all of it is zeros.
  return path_.empty() ? std::make_shared<platform::UniqueFd>() : OpenLocked();
}

void SparseFile::Close() {
  std::lock_guard lock(mutex_);
  CloseLocked();
}

void SparseFile::Remove() {
  std::lock_guard lock(mutex_);
  CloseLocked();
  if (!path_.empty() && unlink(path_.c_str()) != 0 && errno != ENOENT) {
    TS_LOG(WARNING, kLogCache, "Cannot delete %s: %s", path_.c_str(), std::strerror(errno));
  }
  path_.clear();
  length_ = 0;
}

Descriptor SparseFile::OpenLocked() {
  Descriptor file = descriptor_.lock();
  if (!file) {
    file = path_.empty() ? folder_.Create(&path_) : folder_.Open(path_);
    descriptor_ = file;
  }
  return file;
}

Descriptor SparseFile::Open() {
  std::lock_guard lock(mutex_);
  return OpenLocked();
}

void SparseFile::CloseLocked() {
  if (const Descriptor file = descriptor_.lock()) folder_.Close(file);
  descriptor_.reset();
}

}  // namespace cache
