#include "platform/logger.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>

#include "platform/log_level_name.h"
#include "platform/unique_fd.h"

namespace {

constexpr long long kMaxFileSize = 10 << 20;
std::atomic<int> g_file_count = 6;

std::string FormatLine(LOGLEVEL level, const char* tag, const char* format, va_list values) {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char head[128];
  const size_t date = strftime(head, sizeof head, "%F %T", &local);
  snprintf(head + date, sizeof head - date, ".%03ld %d %-8s %s ", now.tv_nsec / 1000000, gettid(),
           LogLevelName(level), tag ? tag : "");
  std::string line = head;
  if (char* message; vasprintf(&message, format, values) >= 0) {
    line += message;
    free(message);
  }
  return line + '\n';
}

class FileLog final : public ILog {
 public:
  void SetLevel(LOGLEVEL level) override { level_ = level; }
  LOGLEVEL GetLevel() override { return level_; }

  void LogA(LOGLEVEL level, const char* tag, const char* format, va_list values) override {
    if (!LevelAdmits(level_, level)) return;
    const std::string line = FormatLine(level, tag, format, values);
    std::lock_guard lock(mutex_);
    if (file_ && size_ >= kMaxFileSize) Rotate();
    // A line that can't be written is dropped: there is nowhere to report it.
    if (file_) size_ += std::max<ssize_t>(write(file_.get(), line.data(), line.size()), 0);
  }

  int Open(const std::string& path) {
    std::lock_guard lock(mutex_);
    path_ = path;
    return OpenCurrent();
  }

  void Close() {
    std::lock_guard lock(mutex_);
    file_.reset();
  }

 private:
  int OpenCurrent() {
    file_.reset(open(path_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    struct stat status;
    if (!file_ || fstat(file_.get(), &status) != 0) return errno;
    size_ = status.st_size;
    return 0;
  }

  // "x.log" becomes "x.log.1", that one "x.log.2", and the oldest is overwritten.
  void Rotate() {
    const auto name = [&](int age) { return age ? path_ + "." + std::to_string(age) : path_; };
    for (int age = g_file_count - 1; age > 0; --age) {
      rename(name(age - 1).c_str(), name(age).c_str());
    }
    unlink(path_.c_str());
    OpenCurrent();
  }

  std::atomic<LOGLEVEL> level_ = LOGLEVEL::ERROR;
  std::mutex mutex_;
  std::string path_;
  platform::UniqueFd file_;
  long long size_ = 0;
};

struct Registry {
  std::mutex mutex;
  std::string folder;
  std::map<std::string, FileLog> logs;
};

// Never destroyed: threads may still log while the process exits.
Registry& TheRegistry() {
  static Registry* registry = new Registry;
  return *registry;
}

}  // namespace

int InitLogger(const char* folder) {
  if (!folder || !*folder) return EINVAL;
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) return error.value();
  Registry& registry = TheRegistry();
  std::lock_guard lock(registry.mutex);
  registry.folder = folder;
  return 0;
}

int GetLogger(int kind, const char* name, LOGLEVEL level, ILog** out) {
  Registry& registry = TheRegistry();
  std::lock_guard lock(registry.mutex);
  if (kind != kFileLogger || !name || !out || registry.folder.empty()) return EINVAL;
  std::string file = name;
  std::ranges::replace(file, '/', '_');
  FileLog& log = registry.logs[name];
  if (const int error = log.Open(registry.folder + "/" + file + ".log")) return error;
  log.SetLevel(level);
  *out = &log;
  return 0;
}

void ReleaseLogger(const char* name) {
  Registry& registry = TheRegistry();
  std::lock_guard lock(registry.mutex);
  if (const auto found = registry.logs.find(name ? name : ""); found != registry.logs.end()) {
    found->second.Close();
  }
}

void SetLogFileCountLimit(int count) { g_file_count = std::max(count, 1); }
