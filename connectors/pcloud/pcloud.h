#pragma once

#include <string>
#include <string_view>

#include "common/learned_features.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/path_service.h"
#include "connectors/pcloud/link_cache.h"
#include "connectors/pcloud/storage_servers.h"

namespace PCLOUD {

// pCloud, through its JSON API. An id is the item's path, "/a/b". A file and a folder can share it,
// so every request says which it means.
class PCloud : public PathService {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "pcloud",
      .module = "pcloud",
      .auth_type = kAuthOAuth2,
      .features = kFeatures | kFeatureMoveDropsReplaced,
  };

  explicit PCloud(IProtocolManager* manager) : PathService(manager, kInfo, "Bearer") {}

  AERROR SetChangesCallback(IFileChanges*) override { return AERROR::NOT_SUPPORTED; }

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;

  // namespace.cpp
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR GetShareableLink(_FS_FILE_V2* record, std::string& link) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

  // The "result" of a refusal; 0 for any other answer.
  static long long RefusalIn(const _CURLRTN& answer);

 private:
  const RefusalTable* refusals() const override;
  // The service answers its refusals with HTTP 200. From these two they come with a status.
  _CURLRTN Call(CURLImpl& curl, const char* method, std::string url,
                const Arguments& arguments = {}) const;
  _CURLRTN SendFile(CURLImpl& curl, _UPLOADCTX& file) const;

  void OnSignIn(const JsonObject& sign_in) override;
  std::string AccountUrl() const override { return api_base_ + "/userinfo"; }
  void ReadAccount(const JsonObject& answer, Account& account) const override;
  AERROR FindDownload(const std::string& id, const std::function<bool()>& cancelled,
                      Link* link) override;
  void OnServerFailed(const Link& link) override { servers_.NoteFailure(link.url); }

  // The builder of one call of the API; `function` is "/stat".
  RequestBuilder Api(const char* method, const char* function, Arguments arguments) const;
  // The handlers of a call that returns nothing but its "result".
  static StatusHandlers OnResult();

  // Throws for a file without a size.
  void FillData(const JsonObject& item, _FS_FILE_V2* record);
  AERROR Relocate(const char* name, const std::string& from, const std::string& to,
                  _FS_FILE_V2* record);
  AERROR CopyAndDelete(const std::string& from, const std::string& target, _FS_FILE_V2* record);
  AERROR Remove(std::string_view function, const std::string& path);

  std::string api_base_ = Endpoint("pcloud", "https://api.pcloud.com");
  LinkCache links_;
  StorageServers servers_;
};

}  // namespace PCLOUD
