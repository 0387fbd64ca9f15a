#include "common/local_file_io.h"

#include <fcntl.h>

#include <algorithm>

#include "platform/disk.h"

bool LocalFileIo::OpenForWriting(const std::string& path) {
  return Open(path, O_WRONLY | O_CREAT | O_TRUNC);
}

bool LocalFileIo::OpenForReading(const std::string& path) { return Open(path, O_RDONLY); }

bool LocalFileIo::Open(const std::string& path, int flags) {
  const std::lock_guard lock(mutex_);
  // Without O_NONBLOCK, opening a pipe would wait for its other end.
  file_.reset(open(path.c_str(), flags | O_NONBLOCK | O_CLOEXEC, 0666));
  if (file_ && (fstat(file_.get(), &opened_) != 0 || !S_ISREG(opened_.st_mode))) file_.reset();
  received_ = flush_begun_ = 0;
  return static_cast<bool>(file_);
}

bool LocalFileIo::Close() {
  const std::lock_guard lock(mutex_);
  return !file_ || close(file_.release()) == 0;
}

void LocalFileIo::BindHandle(std::shared_ptr<_FS_HANDLE> handle) {
  const std::lock_guard lock(mutex_);
  handles_.push_back(std::move(handle));
}

long long LocalFileIo::size() const {
  const std::lock_guard lock(mutex_);
  return opened_.st_size;
}

bool LocalFileIo::HasChanged() const {
  const std::lock_guard lock(mutex_);
  return Differs();
}

long long LocalFileIo::received() const {
  const std::lock_guard lock(mutex_);
  return received_;
}

bool LocalFileIo::Usable() const {
  return file_ && std::ranges::all_of(handles_, &_FS_HANDLE::IsOpened);
}

bool LocalFileIo::Differs() const {
  struct stat now;
  return fstat(file_.get(), &now) != 0 || now.st_size != opened_.st_size ||
         now.st_mtim.tv_sec != opened_.st_mtim.tv_sec ||
         now.st_mtim.tv_nsec != opened_.st_mtim.tv_nsec;
}

AERROR LocalFileIo::FetchWrite(long long offset, const char* data, long length, long* written) {
  _WRITEDATA request{.buffer = data, .offset = offset, .length = length};
  const AERROR result = Write(&request);
  if (result == AERROR::SUCCESS && written) *written = request.done;
  return result;
}

AERROR LocalFileIo::Read(_READDATA* request) {
  if (!request) return AERROR::INVALID_PARAMETER;
  const std::lock_guard lock(mutex_);
  if (!Usable()) return AERROR::FILE_READ_FAILED;
  auto& done = request->done;
  if (done >= request->length) return AERROR::SUCCESS;
  const long long count = platform::ReadAt(file_.get(), request->buffer + done,
                                           request->length - done, request->offset + done);
  if (count < 0 || Differs()) return AERROR::FILE_READ_FAILED;
  done += count;
  return done == request->length ? AERROR::SUCCESS : AERROR::FAILED;
}

AERROR LocalFileIo::Write(_WRITEDATA* request) {
  if (!request) return AERROR::INVALID_PARAMETER;
  const std::lock_guard lock(mutex_);
  if (!Usable()) return AERROR::FILE_WRITE_FAILED;
  auto& done = request->done;
  if (done >= request->length) return AERROR::SUCCESS;
  const long long start = request->offset + done;
  if (const int error =
          platform::WriteAt(file_.get(), request->buffer + done, request->length - done, start)) {
    write_error_ = error;
    return AERROR::FILE_WRITE_FAILED;
  }
  if (start <= received_) received_ = std::max(received_, request->offset + request->length);
  // A download is flushed before it takes its name, so the disk had better work beside the line.
  constexpr long long kFlushStep = 8 << 20;
  for (; received_ - flush_begun_ >= kFlushStep; flush_begun_ += kFlushStep) {
    platform::BeginFlush(file_.get(), flush_begun_, kFlushStep);
  }
  done = request->length;
  return AERROR::SUCCESS;
}
