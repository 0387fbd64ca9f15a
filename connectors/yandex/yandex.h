#pragma once

#include <atomic>
#include <ctime>
#include <string>

#include "connectors/common/endpoints.h"
#include "connectors/common/path_service.h"

namespace YANDEX {

// Yandex Disk, through its REST API. An id is the path as the service writes it, "disk:/a/b", or,
// where the drive has made it up, without the "disk:".
class Yandex : public PathService {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "yandex", .module = "yandex", .auth_type = kAuthOAuth2, .features = kFeatures};

  explicit Yandex(IProtocolManager* manager) : PathService(manager, kInfo, "OAuth") {}

  // A drive asks every few seconds, which is also when its tokens are renewed in time.
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;

  // namespace.cpp. Moves and deletes that the service does in the background are waited for, ten
  // minutes at most: one that is told as failed would still take place.
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR GetShareableLink(_FS_FILE_V2* record, std::string& link) override;

  // transfer.cpp
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 private:
  const RefusalTable* refusals() const override;
  std::string AccountUrl() const override { return disk_; }
  void ReadAccount(const JsonObject& answer, Account& account) const override;
  AERROR FindDownload(const std::string& id, const std::function<bool()>& cancelled,
                      Link* link) override;

  // The builder of a call on "resources" followed by `action`, such as "/move". Arguments that
  // begin with "/" are paths.
  RequestBuilder Resources(const char* method, const char* action, Arguments arguments) const;

  void RenewTokensInTime();

  // Repeats `check` once a second while it answers PENDING, for so long. Gives its last answer.
  AERROR Poll(std::chrono::seconds longest, const std::function<AERROR()>& check) const;

  AERROR AwaitFile(const std::string& path, const std::string& md5, _FS_FILE_V2* record);
  AERROR FindLink(const char* name, const RequestBuilder& request,
                  const std::function<bool()>& cancelled, Link* link);
  AERROR MovePath(const char* name, const std::string& from, const std::string& to,
                  _FS_FILE_V2* record);
  StatusHandlers OnceFinished(const char* name);
  AERROR WaitOperation(const std::string& url);

  const std::string disk_ = Endpoint("yandex", "https://cloud-api.yandex.net") + "/v1/disk/";
  std::atomic<bool> has_told_space_ = false;
  std::atomic<std::time_t> next_renewal_ = 0;
};

}  // namespace YANDEX
