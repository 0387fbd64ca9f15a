#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "common/closed_folder.h"
#include "common/text_result.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/google_refusals.h"
#include "connectors/common/oauth_service.h"
#include "connectors/common/seen_times.h"
#include "connectors/common/tree_move.h"
#include "connectors/gcs/records.h"

namespace GOOGLECLOUDSTORAGE {

// 429 is also the answer to a second change of one object within a second.
using GoogleCloudStorageExponentialBackoff = BusyBackoff;

// Google Cloud Storage, through its JSON API. The root shows the buckets of one project. An id is a
// bucket's name, or that, "/" and an object's name. A folder's id ends in "/": it is an empty
// object of that name (a marker), or exists only because other names run through it. The project is
// set before Connect and not changed afterwards.
class GoogleCloudStorage : public OAuthService {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "google_cloud_storage",
      .module = "googlecloudstorage",
      .auth_type = kAuthOAuth2,
      .features = kFeatureTrueTimes | kFeatureServerTimes | kFeatureStoredPathIds |
                  kFeatureRootTakesNoFiles,
  };
  static std::string OptionForm();

  explicit GoogleCloudStorage(IProtocolManager* manager)
      : OAuthService(manager, kInfo, StoredTokens::kAccess) {}

  // Has the host renew the sign-in first.
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;
  AERROR GetRootID(char* buf, int* len) override { return CopyText(kInfo.root_id, buf, len); }
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override {
    return Connector::GetQuota(total, used);
  }

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;

  // mutations.cpp
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  // One object, or an empty bucket.
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  // A folder with all that is in it, or an empty bucket.
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 private:
  // False when it needs no further page.
  using PageReader = std::function<bool(const JsonObject& page)>;

  AERROR Ask(const char* name, const RequestBuilder& builder, const StatusHandlers& classes = {},
             StatusHandlers exact = {}, TransportErrors transport = {},
             _CURLRTN* answer = nullptr) {
    return Query<GoogleCloudStorageExponentialBackoff>(name, builder, classes, std::move(exact),
                                                       std::move(transport), answer);
  }

  const RefusalTable* refusals() const override { return &kGoogleRefusals; }
  AERROR FetchAccount(Account& account, bool first) override;
  void OnOption(const std::string& key, const std::string& value) override;
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  void PrepareRequest(CURLImpl& curl) override;

  static std::string PathOf(const Location& location);
  std::string UrlOf(const Location& location) const { return api_ + PathOf(location); }

  AERROR ListPages(const char* name, const std::string& url, const CURLImpl::Arguments& arguments,
                   const PageReader& read);
  AERROR GetBucketList(IFileList& sink);
  AERROR GetObjectList(const Location& folder, IFileList& sink);
  AERROR ListTree(const Location& folder, std::vector<StoredObject>& objects);
  AERROR LookUp(const Location& location, _FS_FILE_V2* out);
  AERROR LookUpFolder(const Location& folder, _FS_FILE_V2* out);

  ObjectStore Store();
  AERROR CopyObject(const Location& source, const Location& target, _FS_FILE_V2* out, bool is_file);
  AERROR DeleteOne(const Location& location);
  // ALREADY_EXISTS when it has another generation than that, if one is named.
  AERROR Remove(const Location& location, const std::string& generation = "");
  AERROR CreateDirectoryBucket(const std::string& bucket, _FS_FILE_V2* out);

  // Each version of an object has a generation. That of one which doesn't exist is 0.
  AERROR FindGeneration(const Location& object, std::string& generation);
  // ALREADY_EXISTS when it would replace another generation than that, if one is named.
  AERROR PutObject(const char* name, const Location& location, const std::string& type,
                   _UPLOADCTX& content, _FS_FILE_V2* out, const std::string& replaced = "");

  const std::string service_ = Endpoint("gcs", "https://storage.googleapis.com");
  const std::string api_ = service_ + "/storage/v1", upload_api_ = service_ + "/upload/storage/v1";
  std::string project_id_;
  std::atomic<bool> allow_move_ = true;
  SeenTimes folder_times_;
};

}  // namespace GOOGLECLOUDSTORAGE
