// Serves a folder of the local disk. An item's id is its absolute path.
#pragma once

#include <string>

#include "connectors/common/connector.h"
#include "platform/unique_fd.h"

namespace LOCALDISK {

class LocalDisk : public Connector {
 public:
  static constexpr ConnectorInfo kInfo{.types = "localdisk",
                                       .module = "localdisk",
                                       .auth_type = kAuthNone,
                                       .features = kFeatureStoredPathIds | kFeatureTrueTimes};

  explicit LocalDisk(IProtocolManager* manager) : Connector(manager, kInfo) {}

  AERROR Connect(IProtocolAuth*, const char*) override { return AERROR::SUCCESS; }
  AERROR GetUserInfo(char* buf, int* len) override;
  AERROR GetCredential(char* buf, int* len) override;
  AERROR GetRootID(char* buf, int* len) override;
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;

  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR SetFileTime(const char* id, const char* ctime, const char* atime, const char* mtime,
                     _FS_FILE_V2* out, char** msg) override;

  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 private:
  void OnOption(const std::string& key, const std::string& value) override;

  // An item as it is changed: through its folder, which is open meanwhile. Whoever else may write
  // there could lead a path into this user's own files, between two deletes of one `rm -r`.
  struct Place {
    platform::UniqueFd folder;
    std::string path;  // Empty when it can't be reached, with the reason in errno.
  };
  Place Reach(const std::string& path) const;
  // As it is read: through no link of another user's, as what is read here may be copied to where
  // he can read it. A file that he can read himself is reached through his, too.
  Place ReachToRead(const std::string& path) const;
  Place ReachFile(const std::string& path) const;
  // A link that can't be followed is shown as a file that can't be read, and can be deleted.
  void ShowAsFileUnlessSafe(const std::string& link, _FS_FILE_V2& record) const;
  // The item itself, for platform::PathOf.
  platform::UniqueFd Find(const std::string& path) const;

  std::string root_path_ = "/";  // Set before the first operation.
};

}  // namespace LOCALDISK
