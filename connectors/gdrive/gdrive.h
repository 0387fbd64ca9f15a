#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "common/closed_folder.h"
#include "common/learned_features.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/google_refusals.h"
#include "connectors/common/oauth_service.h"
#include "connectors/common/push_changes.h"
#include "connectors/common/replaced_version.h"
#include "connectors/gdrive/new_ids.h"
#include "connectors/gdrive/records.h"

namespace GOOGLE {

using GoogleDriveExponentialBackoff = BusyBackoff;

// Google Drive, through its API v3. Ids are Drive's own and last for an item's life. Unless the
// options hide both, "Shared drives" and "Shared with me" stand beside the user's own root folder.
class GoogleDrive : public OAuthService {
 public:
  static constexpr unsigned long long kReservedFeatures = 0x5;  // no host reads them
  static constexpr ConnectorInfo kInfo = {
      .types = "gdrive",
      .module = "google",
      .auth_type = kAuthOAuth2,
      .features = kReservedFeatures | kFeatureTrueTimes | kFeatureMoveDropsReplaced,
      .root_id = kVirtualRootId,
  };
  static std::string OptionForm();

  explicit GoogleDrive(IProtocolManager* manager);

  unsigned long long GetFeature() override {
    return OAuthService::GetFeature() | (HasVirtualRoot() ? kFeatureRootTakesNoFiles : 0);
  }
  AERROR GetRootID(char* buf, int* len) override;
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR GetShareableLink(_FS_FILE_V2* record, std::string& link) override;

  // mutations.cpp. Deleting bypasses the bin.
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR SetFileTime(const char* id, const char* ctime, const char* atime, const char* mtime,
                     _FS_FILE_V2* out, char** msg) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

  // changes.cpp
  AERROR SetChangesCallback(IFileChanges* sink) override;
  AERROR GetChanges(IFileChanges* sink, char** msg) override;

 private:
  static constexpr char kOwnFeed[] = "";  // the feeds of shared drives go by the drive's id

  // Makes the item under `id` and gives its resource; ALREADY_EXISTS when that id is taken.
  using Create = std::function<AERROR(const std::string& id, JsonObject& item)>;

  AERROR Ask(const char* name, const RequestBuilder& builder, const StatusHandlers& classes = {},
             StatusHandlers exact = {}, TransportErrors transport = {}) {
    return Query<GoogleDriveExponentialBackoff>(name, builder, classes, std::move(exact),
                                                std::move(transport));
  }

  const RefusalTable* refusals() const override { return &kGoogleRefusals; }
  AERROR FetchAccount(Account& account, bool first) override;
  AERROR FetchRoot(Account& account);
  void OnSignIn(const JsonObject& sign_in) override { LogClientId(sign_in); }
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  AERROR UnreadableOptionsResult() const override { return AERROR::FAILED; }
  void JoinThreads() override;

  bool HasVirtualRoot() const { return show_shared_ || use_team_drive_; }
  std::string FileUrl(const std::string& id) const;
  // For builders: what every request about an item says.
  static void AskFor(CURLImpl& curl, const std::string& fields);

  void ListVirtualRoot(IFileList& sink) const;
  AERROR ListSharedDrives(IFileList& sink);
  AERROR ListFolder(const std::string& folder, IFileList& sink);
  AERROR ListPages(const char* collection, const CURLImpl::Arguments& arguments, const char* member,
                   const std::function<void(const JsonObject& entry)>& visit);
  void NoteUnshownItemIn(const std::string& folder);
  bool HoldsUnshownItems(const std::string& folder) const;
  AERROR LookUp(const std::string& id, JsonObject& item);

  AERROR Patch(const char* name, const std::string& id, const CURLImpl::Arguments& arguments,
               const JsonObject& change, JsonObject& item);
  AERROR Place(const char* name, const char* id, const char* folder,
               const CURLImpl::Arguments& arguments, _FS_FILE_V2* record);
  AERROR CheckEmpty(const std::string& folder);
  AERROR Remove(const _FS_FILE_V2& record, bool may_delete);
  AERROR GenerateIds(std::vector<std::string>& ids);
  AERROR CreateOnce(const NewIds::Place& place, const Create& create, JsonObject& item);

  // What an upload sends.
  struct Content {
    std::shared_ptr<_FS_HANDLE> handle;
    ICacheIO* source;
    long long size;
    std::string spared = {};  // The id of a file of which no other version is to be replaced.
  };
  AERROR UploadNewFile(const std::string& parent, const std::string& name, const Content& content,
                       JsonObject& item);
  AERROR UploadOver(const std::string& id, const std::string& name, const Content& content,
                    JsonObject& item);
  AERROR UploadOnce(const char* method, const std::string& url, const JsonObject& metadata,
                    const Content& content, JsonObject& item);
  AERROR SendContent(const std::string& session, const Content& content, JsonObject& item,
                     ReplacedVersion* replaced);
  AERROR FetchChecksum(const std::string& id, std::string& checksum);

  void NoteSharedDrive(const std::string& id);
  void NoteSharedDriveOf(const std::string& root);
  void FollowSharedDrive(const std::string& id);
  std::vector<std::string> Feeds() const;
  std::string position(const std::string& feed) const;
  void set_position(const std::string& feed, std::optional<std::string> position);
  AERROR GetLatestChangeId(const std::string& feed);
  AERROR ReadChanges(ChangeReport& report);
  AERROR ReadFeed(const std::string& feed, ChangeReport& report);
  std::optional<std::chrono::seconds> StartWatch(const std::string& webhook_url);
  void StopWatch();

  const std::string api_ = GoogleEndpoint() + "/drive/v3";
  const std::string upload_url_ = GoogleEndpoint() + "/upload/drive/v3/files";
  const _FS_FILE_V2 virtual_root_item_ = MadeUpFolder(kVirtualRootId, "");
  const _FS_FILE_V2 shared_item_ = MadeUpFolder(kSharedId, "Shared with me");
  const _FS_FILE_V2 teamdrive_item_ = MadeUpFolder(kTeamDrivesId, "Shared drives");
  std::atomic<bool> show_shared_ = true;
  std::atomic<bool> use_team_drive_ = true;
  std::atomic<bool> use_virtual_space_ = false;
  NewIds new_ids_;

  mutable std::mutex mutex_;  // guards these three
  _FS_FILE_V2 root_item_;
  std::set<std::string> partly_shown_;  // folders that hold more than their listings show
  // The position in each feed of changes, empty until Drive has told it. The user's own feed leaves
  // out most of what happens in shared drives. Each has one, which is read once the drive was
  // opened, and has no position before.
  std::map<std::string, std::optional<std::string>> positions_ = {{kOwnFeed, ""}};

  JsonObject channel_;  // the running watch, or null; belongs to the thread of `push_`
  ChangeTracker tracker_;
  PushChanges push_;
};

}  // namespace GOOGLE
