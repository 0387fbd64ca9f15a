#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "platform/logger.h"

namespace test {

// A logger that keeps its lines in memory.
class RecordingLog final : public ILog {
 public:
  explicit RecordingLog(LOGLEVEL level = LOGLEVEL::VERBOSE) : level_(level) {}

  void SetLevel(LOGLEVEL level) override { level_ = level; }
  LOGLEVEL GetLevel() override { return level_; }
  void LogA(LOGLEVEL level, const char* tag, const char* format, va_list values) override;

  std::string Text() const;  // All lines, each as "<tag> <message>\n".

 private:
  std::atomic<LOGLEVEL> level_;
  mutable std::mutex mutex_;
  std::string text_;
};

}  // namespace test
