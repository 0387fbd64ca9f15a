#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "common/closed_folder.h"
#include "common/learned_features.h"
#include "connectors/b2/place.h"
#include "connectors/b2/refusals.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/http_connector.h"
#include "connectors/common/json_request.h"
#include "connectors/common/replaced_version.h"

// Backblaze B2, through its native API 4. The root lists the buckets; place.h describes the ids.
// A file's id names one version of it, so every upload gives a new id, and a record's `attr` must
// say whether a file or a folder is meant. Nothing can be renamed or moved.
class BackBlazeB2 : public HttpConnector {
 public:
  static constexpr ConnectorInfo kInfo = {.types = "backblazeb2",
                                          .module = "backblazeb2",
                                          .auth_type = kAuthForm,
                                          .features = kFeatureTrueTimes | kFeatureServerTimes |
                                                      kFeatureMoveDropsReplaced |
                                                      kFeatureRootTakesNoFiles};
  static std::string AuthForm();
  static std::string OptionForm();

  explicit BackBlazeB2(IProtocolManager* manager) : HttpConnector(manager, kInfo) {}

  // AUTH_FAILED for an unreadable text, ACCESS_DENIED for a key that is refused.
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;
  AERROR GetUserInfo(char* buf, int* len) override;
  AERROR GetCredential(char* buf, int* len) override;

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;

  // namespace.cpp. Delete removes every version, and of a folder all that is below it, unless some
  // of that shows in no listing.
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 private:
  static constexpr unsigned long long kFeatureKeepsFolders = 0x20000;

  struct Key {
    std::string id;
    std::string secret;
  };
  // What an authorisation gives. Its token lasts a day at most.
  struct Session {
    std::string account_id;
    std::string token;
    std::string api_url;
    std::string download_url;
    std::vector<std::string> only_buckets;  // of a key that is limited to some
    std::string only_prefix;                // of one that is limited to names which begin so
    long long part_size = 0;
  };
  struct Version {
    std::string id;
    std::string name;
    bool hidden = false;  // by a delete that keeps the file's versions
    bool empty = false;
  };
  // An address that takes one upload at a time.
  struct UploadUrl {
    std::string url;
    std::string token;
  };
  struct FileToSend;
  using Reader = std::function<void(const JsonObject&)>;

  void OnOption(const std::string& name, const std::string& value) override;
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  void AddCommonHandlers(StatusHandlers& exact_handlers) override;
  const RefusalTable* refusals() const override { return &b2::kRefusals; }

  Key key() const;
  Session session() const;
  // A mounted drive takes only a key for the account and the names that it began with.
  AERROR Authorize(bool mounted);
  // Where a bucket begins for this key. Of what lies above it would be refused everything.
  std::string TopFolder() const;
  // For builders: address and sign a call of the API.
  void Address(CURLImpl& curl, const char* function) const;
  void AddressAt(CURLImpl& curl, const std::string& origin, const char* function) const;
  // One call. `body` is read for every request, so a handler may change it and answer RETRY.
  AERROR Call(const char* name, const char* function, const JsonObject& body,
              const StatusHandlers& class_handlers = {}, StatusHandlers exact_handlers = {});

  AERROR ListBuckets(const std::function<void(const _FS_FILE_V2&)>& visit);
  AERROR ListFolder(const b2::Place& folder, IFileList* sink);
  AERROR ListBucketsOf(const std::string& only_bucket,
                       const std::function<void(const _FS_FILE_V2&)>& visit);
  std::string ListedPrefix(const b2::Place& folder) const;
  AERROR FindBucket(const std::string& id, _FS_FILE_V2* out);
  AERROR FindFolder(const b2::Place& folder, _FS_FILE_V2* out);
  AERROR FindNewest(const b2::Place& file, _FS_FILE_V2* out);
  // Here and for uploads, `rest` is the name of the file in its bucket.
  AERROR FindNamed(const b2::Place& object, _FS_FILE_V2* out);
  AERROR FindFile(const std::string& file_id, const Reader& read);
  AERROR ListVersions(const b2::Place& item, bool is_file, std::vector<Version>* versions);

  AERROR CheckNewName(const std::string& name) const;
  AERROR CreateBucket(_FS_FILE_V2* record);
  static bool MustStay(const std::string& prefix, const std::vector<Version>& versions,
                       bool with_content);

  AERROR GetUploadUrl(const char* name, const char* function, const JsonObject& body,
                      UploadUrl* out);
  AERROR UploadUsingPost(const b2::Place& object, const std::string& content_type,
                         _UPLOADCTX& content, const Reader& read,
                         const std::function<AERROR()>& check = {});
  AERROR UploadLargeFile(const FileToSend& file, ReplacedVersion& replaced, const Reader& read);
  AERROR FillLargeFile(const std::string& file_id, const FileToSend& file,
                       ReplacedVersion& replaced, const Reader& read);

  const std::string authorization_url_ = Endpoint("b2", "https://api.backblazeb2.com");
  mutable std::mutex mutex_;
  Key key_;
  Session session_;
};
