#pragma once

#include <functional>
#include <mutex>
#include <string>

#include "common/learned_features.h"
#include "connectors/common/change_tracker.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/oauth_service.h"
#include "connectors/dropbox/records.h"

namespace DROPBOX_BIZ {

// Dropbox Business, through the HTTP API 2. Its root is the team's space; records.h tells the ids.
class DropboxBiz : public OAuthService {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "dropboxbiz",
      .module = "dropboxbiz",
      .auth_type = kAuthOAuth2,
      .features = kFeatureTrueTimes | kFeatureReportsChanges | kFeatureStoredPathIds |
                  kFeatureMoveDropsReplaced,
  };
  static std::string OptionForm();

  explicit DropboxBiz(IProtocolManager* manager) : DropboxBiz(manager, kInfo, Edition::kBusiness) {}

  AERROR SetQuota(unsigned long long, unsigned long long) override { return AERROR::SUCCESS; }

  // items.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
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

  // changes.cpp
  AERROR SetChangesCallback(IFileChanges* sink) override;
  AERROR GetChanges(IFileChanges* sink, char** msg) override;

 protected:
  DropboxBiz(IProtocolManager* manager, const ConnectorInfo& info, Edition edition);

 private:
  using Backoff = BackoffOn<http::kServiceUnavailable>;

  const RefusalTable* refusals() const override;
  AERROR FetchAccount(Account& account, bool first) override;
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  void AddCommonHandlers(StatusHandlers& exact_handlers) override;
  void JoinThreads() override { tracker_.Stop(); }

  // Has paths begin in the team's space. Those of a personal drive begin in the user's own folder,
  // also for a member of a team, which needs no header.
  void SelectRoot(CURLImpl& curl) const;
  // The handler for one call whose root is no longer the user's: who changes teams gets another.
  StatusHandler FollowRoot();
  // For builders, and a whole request: a call below "/2/files/" with paths from the drive's root.
  _CURLRTN PerformCall(CURLImpl& curl, const char* call, const JsonObject& arguments) const;
  AERROR Call(const char* name, const char* call, const JsonObject& arguments,
              const StatusHandlers& class_handlers = {}, _CURLRTN* answer = nullptr);

  // Hands the entries of all pages to `take`, whose first answer but SUCCESS is the result.
  AERROR ListFolder(const char* name, const std::string& path,
                    const std::function<AERROR(const JsonObject& entry)>& take);
  AERROR GetMetadata(const char* name, const std::string& path, JsonObject& metadata,
                     _CURLRTN& answer);
  AERROR MoveTo(const char* name, const std::string& from, const std::string& folder_path,
                _FS_FILE_V2* record);
  AERROR FindLink(const std::string& path, std::string& link);

  AERROR FindRevision(const std::string& path, std::string& revision);
  AERROR SendContent(std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source, long long size,
                     std::string& session);
  AERROR Commit(const std::string& session, const std::string& path, const std::string& revision,
                _FS_FILE_V2* record, _CURLRTN& answer);

  AERROR GetLatestCursor();
  AERROR ReadChanges(ChangeReport& report);
  AERROR ContinueListing(IFileChanges& sink, _CURLRTN& answer);
  void Report(const JsonObject& entry, IFileChanges& sink);
  AERROR AwaitChange();
  std::string root() const;
  std::string cursor() const;
  void set_cursor(std::string cursor);

  const Edition edition_;
  const std::string api_ = Endpoint("dropbox_api", "https://api.dropboxapi.com") + "/2";
  const std::string content_api_ =
      Endpoint("dropbox_content", "https://content.dropboxapi.com") + "/2";
  const std::string notify_api_ =
      Endpoint("dropbox_notify", "https://notify.dropboxapi.com") + "/2";
  Records records_;

  mutable std::mutex state_mutex_;  // guards these two
  std::string root_;                // the namespace of the team's space
  std::string cursor_;              // changes after it are still to be read
  ChangeTracker tracker_;
};

}  // namespace DROPBOX_BIZ

namespace DROPBOX {

// A personal account: its root is the user's own folder, and every id is a plain path.
class Dropbox : public DROPBOX_BIZ::DropboxBiz {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "dropbox",
      .module = DropboxBiz::kInfo.module,
      .auth_type = kAuthOAuth2,
      .features = DropboxBiz::kInfo.features,
  };

  explicit Dropbox(IProtocolManager* manager)
      : DropboxBiz(manager, kInfo, DROPBOX_BIZ::Edition::kPersonal) {}
};

}  // namespace DROPBOX
