#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "platform/logger.h"

namespace tsbr {

// The library's log file, for the connectors' lines and its own notes. Thread-safe.
class ShimLogger final : public ILog {
 public:
  // Never destroyed: a transfer may still log while the process ends.
  static ShimLogger& Instance();

  // An empty path keeps the one set before.
  void Configure(const std::string& path, bool verbose);
  void Note(const std::string& text);

  void SetLevel(LOGLEVEL level) override { level_ = level; }
  LOGLEVEL GetLevel() override { return level_; }
  void LogA(LOGLEVEL level, const char* tag, const char* format, va_list values) override;

 private:
  void Append(const std::string& line);

  std::atomic<LOGLEVEL> level_ = LOGLEVEL::ERROR;
  std::mutex mutex_;
  std::string path_;
};

}  // namespace tsbr
