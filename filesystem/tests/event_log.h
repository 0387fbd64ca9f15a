// An event sink that writes down what a drive reports.
#pragma once

#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "common/fs_event.h"

namespace test {

struct Event {
  enum Kind {
    kBeginUpload,
    kUploading,
    kEndUpload,
    kError,
    kUnmounted,
    kBeginSave,
    kEndSave,
    kUnlock,
    kInsufficientQuota,
    kExceededWriteCache,
  };

  Kind kind;
  std::string path;  // Below the mount point, like "docs/a.txt".
  AERROR result = AERROR::SUCCESS;
  long long value = 0;  // The UPLOAD_TYPE, the FS_EVENT, or bytes.
  UPLOAD_CAUSE cause = UPLOAD_CAUSE::kResult;
};

// Thread-safe.
class EventLog final : public IFSEvent {
 public:
  explicit EventLog(std::string mount_point) : prefix_(std::move(mount_point) + "/") {}

  // All of that kind; with `path`, those for that file.
  std::vector<Event> Of(Event::Kind kind, const std::string& path = {}) const;
  // The results of these, oldest first.
  std::vector<AERROR> ResultsOf(Event::Kind kind, const std::string& path = {}) const;
  // The files that the user is shown as waiting, under way or failed.
  std::set<std::string> UploadRows() const;
  // Failed uploads and errors, a line each; empty when all went well.
  std::string Failures() const;

  void Release() override {}  // It is held by std::shared_ptr.
  void BeginUpload(UPLOAD_TYPE type, const char* path, const char*, const char*, const char*,
                   const char*) override {
    if (before_begin) before_begin(path);
    Add(Event::kBeginUpload, path, AERROR::SUCCESS, static_cast<int>(type));
  }
  void Uploading(const char* path, const char*, long long, long long sent, double, const char*,
                 const char*) override {
    Add(Event::kUploading, path, AERROR::SUCCESS, sent);
  }
  void EndUpload(UPLOAD_TYPE type, UploadEnd end, const char* path, const char*, const char*,
                 const char*, const char*) override {
    Add(Event::kEndUpload, path, end.result, static_cast<int>(type), end.cause);
  }
  void Error(FS_EVENT operation, AERROR result, const char* path, const char*,
             const char*) override {
    if (before_error) before_error(path);
    Add(Event::kError, path, result, static_cast<int>(operation));
  }
  void Unmounted(const char*) override { Add(Event::kUnmounted, ""); }
  void BeginSave(const char* path, const char*, const char*) override {
    Add(Event::kBeginSave, path);
  }
  void EndSave(AERROR result, const char* path, const char*, const char*, const char*) override {
    Add(Event::kEndSave, path, result);
  }
  void Unlock(const char* path, const char*) override { Add(Event::kUnlock, path); }
  void InsufficientQuota(const char*, unsigned long long, unsigned long long used) override {
    Add(Event::kInsufficientQuota, "", AERROR::SUCCESS, used);
  }
  void ExceededWriteCache(const char* path, long long size) override {
    Add(Event::kExceededWriteCache, path, AERROR::SUCCESS, size);
  }
  int UserAction(AERROR, const char*, const char*, char*, int) override { return 1; }
  void InsufficientCacheDrive(const char*, int) override {}
  void ExceededCacheTotalSize(const char*) override {}

  // Set before anything is written.
  std::function<void(const std::string&)> before_begin, before_error;

 private:
  void Add(Event::Kind kind, std::string path, AERROR result = AERROR::SUCCESS, long long value = 0,
           UPLOAD_CAUSE cause = UPLOAD_CAUSE::kResult);

  const std::string prefix_;
  mutable std::mutex mutex_;
  std::vector<Event> events_;
};

}  // namespace test
