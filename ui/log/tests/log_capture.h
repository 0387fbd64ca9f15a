#pragma once

#include <mutex>

#include "ui/log/ts_log.h"

namespace ui {

// While it lives, the interface logs at that level, and only into this object.
class LogCapture {
 public:
  explicit LogCapture(TsLogLevel level = TsLogLevel::verbose) { TsLog::install(level, {sink_}); }
  ~LogCapture() { TsLog::install(TsLogLevel::message, {}); }

  // All lines so far, as a file would hold them.
  std::string text() const {
    const std::lock_guard lock(sink_->mutex);
    return sink_->text.toStdString();
  }
  int count(const QString& piece) const { return QString::fromStdString(text()).count(piece); }
  bool has(const QString& piece) const { return count(piece) > 0; }

 private:
  struct Sink : LogSink {
    void write(const LogRecord& record) override {
      const std::lock_guard lock(mutex);
      text += formatLogRecord(record).join('\n') + '\n';
    }
    void close() override {}

    std::mutex mutex;
    QString text;
  };

  const std::shared_ptr<Sink> sink_ = std::make_shared<Sink>();
};

}  // namespace ui
