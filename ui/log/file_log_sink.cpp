#include "ui/log/file_log_sink.h"

#include <fcntl.h>

#include <cstdio>

#include "common/files.h"
#include "common/path.h"
#include "platform/system.h"

namespace ui {
namespace {

constexpr int kKeptFiles = 5;
constexpr std::chrono::milliseconds kFlushDelay(20);

}  // namespace

FileLogSink::FileLogSink(const QString& path, size_t size_limit)
    : path_(path.toStdString()),
      size_limit_(size_limit),
      flusher_(&FileLogSink::flushInBatches, this) {}

FileLogSink::~FileLogSink() { FileLogSink::close(); }

void FileLogSink::write(const LogRecord& record) {
  const std::string lines = formatLogRecord(record).join('\n').toStdString() + '\n';
  const std::lock_guard lock(mutex_);
  if (closed_) return;
  pending_ += lines;
  if (record.level >= TsLogLevel::error) flush();
  if (!std::exchange(unsynced_, true)) changed_.notify_one();
}

void FileLogSink::close() {
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(closed_, true)) return;
    flush();
    if (file_ && ::close(file_.release()) != 0) report();
    changed_.notify_one();
  }
  flusher_.join();
}

void FileLogSink::flushInBatches() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [&] { return unsynced_ || closed_; });
    if (changed_.wait_for(lock, kFlushDelay, [&] { return closed_; })) return;
    flush();
    unsynced_ = false;
    if (!file_) continue;
    // A descriptor of its own, since a writer may rotate the file meanwhile.
    const platform::UniqueFd written(fcntl(file_.get(), F_DUPFD_CLOEXEC, 0));
    lock.unlock();
    const bool synced = written && fdatasync(written.get()) == 0;
    lock.lock();
    if (!synced) report();
  }
}

void FileLogSink::flush() {
  const std::string batch = std::exchange(pending_, {});
  if (batch.empty() || !openFile()) return;
  if (size_ > 0 && size_ + batch.size() > size_limit_) rotate();
  if (!openFile()) return;
  for (std::string_view rest = batch; !rest.empty();) {
    const ssize_t count = ::write(file_.get(), rest.data(), rest.size());
    if (count < 0) return report();
    size_ += count;
    rest.remove_prefix(count);
  }
}

bool FileLogSink::openFile() {
  if (file_) return true;
  if (CreateDirectoryRecursively(ParentPath(path_))) {
    file_.reset(open(path_.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
  }
  if (!file_) {
    report();
    return false;
  }
  size_ = std::max<off_t>(lseek(file_.get(), 0, SEEK_END), 0);
  return true;
}

void FileLogSink::rotate() {
  const auto numbered = [&](int number) { return path_ + "." + std::to_string(number); };
  const auto check = [&](int result) {
    if (result != 0 && errno != ENOENT) report();
  };
  check(unlink(numbered(kKeptFiles - 1).c_str()));
  for (int number = kKeptFiles - 1; number > 0; --number) {
    check(rename(numbered(number - 1).c_str(), numbered(number).c_str()));
  }
  file_.reset();
  check(rename(path_.c_str(), numbered(0).c_str()));
  size_ = 0;
}

void FileLogSink::report() {
  if (std::exchange(failure_reported_, true)) return;
  std::fprintf(stderr, "[TsLog] 로그 파일 기록 실패 (%s): %s — 이후 실패는 침묵한다.\n",
               path_.c_str(), platform::ErrorText(errno).c_str());
}

}  // namespace ui
