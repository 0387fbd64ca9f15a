#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "common/closed_folder.h"
#include "connectors/common/account_info.h"
#include "connectors/common/forms.h"
#include "connectors/common/http_connector.h"
#include "connectors/common/seen_times.h"
#include "connectors/common/tree_move.h"
#include "connectors/common/true_sizes.h"
#include "connectors/swift/records.h"
#include "connectors/swift/request.h"
#include "connectors/swift/segments.h"
#include "connectors/swift/session.h"

namespace SWIFT {

// An OpenStack Swift object store with version 1 sign-in. The root holds the account's containers.
// A folder inside one is a placeholder object, a prefix of deeper names, or both (see records.h).
class Swift : public HttpConnector {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "swift",
      .module = "swift",
      .auth_type = kAuthForm,
      .features = kFeatureTrueTimes | kFeatureServerTimes | kFeatureStoredPathIds |
                  kFeatureRootTakesNoFiles,
  };
  // forms.cpp
  static std::string AuthForm();
  static std::string OptionForm();

  explicit Swift(IProtocolManager* manager) : Swift(manager, kInfo, {}) {}

  AERROR SetOpt(const char* key, const char* value) override;
  AERROR GetUserInfo(char* buf, int* len) override;
  AERROR GetChanges(IFileChanges*, char**) override { return AERROR::SUCCESS; }

  // sign_in.cpp
  // FS_ALREADY_AUTHORIZED for a success that is not the first.
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;

  // items.cpp
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override;

  // move.cpp
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 protected:
  // With a `fixed_auth_url`, the address in a sign-in text is ignored.
  Swift(IProtocolManager* manager, const ConnectorInfo& info, std::string fixed_auth_url);

  // Adds the user, the key and their script to a sign-in form.
  static forms::Form& AddAccount(forms::Form& form);

  void OnOption(const std::string& key, const std::string& value) override;
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  bool IsFromService(const _CURLRTN& answer) override;
  void PrepareRequest(CURLImpl& curl) override;
  void AddCommonHandlers(StatusHandlers& exact_handlers) override;

 private:
  static constexpr char kTokenHeader[] = "X-Auth-Token";

  using Backoff = BackoffOn<http::kTooManyRequests, http::kRateLimited, http::kServiceUnavailable>;

  // What an upload sends.
  struct Content {
    std::shared_ptr<_FS_HANDLE> handle;
    ICacheIO* source;
    long long size;
    bool must_be_new;  // What has the name by now is to stay.
  };

  // What a look-up is after: a file and a folder may have one name.
  enum class Kind { kFile, kFolder, kEither };

  AERROR TakeConnectInfo(const char* text);
  // For builders: sets up all of the request but its body.
  void Prepare(CURLImpl& curl, const Request& request) const;
  // For the request that gives an upload its name. A refusal is ALREADY_EXISTS.
  void PreparePut(CURLImpl& curl, Request put, const Content& content) const;
  // See Asker.
  AERROR Ask(const char* name, const Request& request, _CURLRTN* answer = nullptr);

  // sign_in.cpp
  AERROR GetAuthToken(const Credentials& credentials, bool mounted, Grant& grant);
  AERROR FetchUsage(Account& account, bool first);

  // listing.cpp
  // Hands every entry below the folder at `path` to `visit`, page by page, until that answers
  // false.
  AERROR Enumerate(const std::string& path, CURLImpl::Arguments query,
                   const std::function<bool(const Entry&)>& visit);
  // A file that listings call empty.
  struct EmptyLooking {
    _FS_FILE_V2 record;
    std::string stamp;
    bool gone = false;
  };
  AERROR FindContent(EmptyLooking& file);
  // What a read gives of the object that `answer` describes; nothing when that can't be had.
  std::optional<long long> ContentSize(const _CURLRTN& answer);
  AERROR ListTree(const std::string& prefix, std::vector<StoredObject>& objects);
  AERROR LookUp(const std::string& path, Kind kind, _FS_FILE_V2* record);
  AERROR FindAnyBelow(const std::string& path);

  // items.cpp
  AERROR MakeFolder(const std::string& path, _CURLRTN& answer);
  AERROR DeleteObject(const std::string& path);
  AERROR DeleteEmptyFolder(const std::string& path);

  // move.cpp
  AERROR FindVersion(const std::string& path, std::string& version);
  AERROR CopyObject(const StoredObject& source, const std::string& to, Segments& segments);
  AERROR MoveInternal(const std::string& from, const std::string& to);
  AERROR MoveContent(const std::string& from, const std::string& to);

  // transfer.cpp
  void TryTakenName(const std::string& path, const Content& content, _CURLRTN& answer);
  AERROR UploadSmallObject(const std::string& path, const Content& content, _CURLRTN& answer);
  AERROR UploadLargeObject(const std::string& path, const Content& content, _CURLRTN& answer);
  AERROR UploadSegments(const std::string& path, const Content& content, JsonObject& manifest);
  void CreateSegmentContainer(const std::string& name);

  const char* const type_;
  const bool auth_url_fixed_;
  const std::string usage_refusing_provider_;  // how its storage addresses begin; may be empty
  const long long segment_size_;
  std::atomic<bool> allow_move_ = true;
  std::atomic<bool> process_subdir_ = false;
  // Whether it refuses an upload whose name must be new, and isn't. The first small one finds out.
  std::atomic<std::optional<bool>> spares_taken_names_;
  std::atomic<bool> names_transactions_ = false;  // the storage, in each of its answers
  std::string root_path_;                         // set before Connect
  Session session_;
  AccountInfo usage_;
  const SegmentKeeper segments_;
  SeenTimes seen_times_;
  TrueSizes true_sizes_;
};

}  // namespace SWIFT
