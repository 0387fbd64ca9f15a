#pragma once

#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

#include "platform/unique_fd.h"
#include "ui/log/log_types.h"

namespace ui {

// Appends records to a file, which it rotates through "<path>.0" (newest) to "<path>.4".
// Errors and critical records are in the file when `write` returns; the others within 20 ms. The
// waiting for the disk is done on a thread of the sink's own. Only its first failure is told, on
// standard error; a batch that can't be written is lost.
class FileLogSink : public LogSink {
 public:
  static constexpr size_t kSizeLimit = 10 * 1024 * 1024;

  explicit FileLogSink(const QString& path, size_t size_limit = kSizeLimit);
  ~FileLogSink() override;

  void write(const LogRecord& record) override;
  void close() override;

 private:
  void flushInBatches();
  // These need `mutex_`.
  void flush();
  bool openFile();
  void rotate();
  void report();

  const std::string path_;
  const size_t size_limit_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::string pending_;
  platform::UniqueFd file_;
  size_t size_ = 0;
  bool unsynced_ = false;
  bool closed_ = false;
  bool failure_reported_ = false;
  std::thread flusher_;
};

}  // namespace ui
