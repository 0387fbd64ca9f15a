#pragma once

#include <functional>
#include <string>
#include <vector>

#include "fileview/locks/lock_channel.h"

// What the locked-files window shows and acts on. It is called on the window's worker threads, once
// the mount service's library is open: the list first, and UnlockFile at any time after it.
struct ILockedContext {
  virtual std::string GetProtocolType() = 0;
  virtual int GetLockedFilesList(std::string& text) = 0;  // Fetches it; 0 when it was had.
  virtual std::string GetTitle() = 0;
  virtual int GetLockedCount() = 0;
  // 0; 4 beyond the count; 1 when the entry can't be read.
  virtual int GetLockedFile(int index, std::string& file_id, std::string& operated_by,
                            std::string& device_name, bool& exists) = 0;
  virtual int UnlockFile(std::string file_id, bool force) = 0;  // 0, or the service's code.

 protected:
  ~ILockedContext() = default;
};

// The browser's.
class FBLockedContext final : public ILockedContext {
 public:
  using Exists = std::function<bool(const std::string& item_id)>;

  FBLockedContext(LockChannel channel, std::string type, std::string title, Exists exists);

  std::string GetProtocolType() override { return type_; }
  int GetLockedFilesList(std::string& text) override;
  std::string GetTitle() override { return title_; }
  int GetLockedCount() override { return static_cast<int>(list_.NumberAt("number_of_files")); }
  int GetLockedFile(int index, std::string& file_id, std::string& operated_by,
                    std::string& device_name, bool& exists) override;
  int UnlockFile(std::string file_id, bool force) override {
    return channel_.Unlock(file_id, force);
  }

 private:
  const LockChannel channel_;
  const std::string type_, title_;
  const Exists exists_;
  JsonObject list_;
  std::vector<JsonObject> files_;  // Views into the list.
};
