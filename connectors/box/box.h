#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "common/learned_features.h"
#include "connectors/box/events.h"
#include "connectors/common/change_tracker.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/oauth_service.h"

namespace BOX {

// Box, through its API 2.0. Ids are Box's own and last for an item's life. Files and folders have
// different addresses, so a record's `attr` must say which one is meant.
class Box : public OAuthService {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "box",
      .module = "box",
      .auth_type = kAuthOAuth2,
      .features = kFeatureTrueTimes | kFeatureReportsChanges | kFeatureMoveDropsReplaced,
      .root_id = "0",
  };
  static std::string OptionForm();

  explicit Box(IProtocolManager* manager);

  AERROR GetRootID(char* buf, int* len) override;

  // items.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override;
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
  // Where Box tells of new events, and for how many polls that address is good.
  struct RealTimeServer {
    std::string url;
    long long polls_left = 0;
    long long timeout_seconds = 0;
  };

  const RefusalTable* refusals() const override;
  AERROR FetchAccount(Account& account, bool first) override;
  void OnSignIn(const JsonObject& sign_in) override;
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  void JoinThreads() override { tracker_.Stop(); }

  std::string ItemUrl(bool folder, const std::string& id) const;
  AERROR Update(const char* name, const std::string& url, const JsonObject& change,
                _FS_FILE_V2* record, _CURLRTN* answer = nullptr);
  AERROR MoveItem(const char* name, bool is_folder, const char* id, const char* folder,
                  _FS_FILE_V2* record);
  AERROR DeleteItem(const char* name, bool is_folder, const _FS_FILE_V2* record);

  // Where content is to be stored: as a new version of the file `id`, or without one as a new file.
  struct Target {
    std::string parent;
    std::string id = {};
    std::string tag = {};  // of the only version that may be replaced; empty: any
  };
  AERROR Store(const Target& target, const std::shared_ptr<_FS_HANDLE>& handle, ICacheIO* source,
               _FS_FILE_V2* record, _CURLRTN& answer);
  std::string FindHolder(const std::string& folder, const std::string& name);
  AERROR FindTag(const std::string& id, std::string& tag);
  AERROR PostContent(const Target& target, _UPLOADCTX& content, _FS_FILE_V2* record,
                     _CURLRTN& answer);
  static AERROR TakeStored(const JsonObject& answer, const std::string& id, _FS_FILE_V2* record);

  // large_upload.cpp
  struct UploadSession {
    std::string part_url;
    std::string list_url;
    std::string commit_url;
    long long part_size = 0;
  };
  AERROR UploadInParts(const Target& target, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                       _FS_FILE_V2* record, _CURLRTN& answer);
  AERROR OpenSession(const Target& target, const _FS_FILE_V2& record, UploadSession& session,
                     _CURLRTN& answer);
  AERROR FindPart(const UploadSession& session, long long index, JsonObject& part);

  AERROR SkipToNow();
  AERROR ReadChanges(ChangeReport& report);
  AERROR ReadEvents(std::vector<box_events::Event>& events);
  AERROR ReadCurrentItem(const JsonObject& source, JsonObject& out);
  void Report(const box_events::Folded& change, ChangeReport& report);
  AERROR FindRealTimeServer();
  AERROR AwaitChange();
  std::string position() const;
  void TakePosition(const JsonObject& page);

  const std::string api_ = Endpoint("box_api", "https://api.box.com") + "/2.0";
  const std::string upload_api_ = Endpoint("box_upload", "https://upload.box.com") + "/api/2.0";

  mutable std::mutex position_mutex_;
  std::string position_;         // in the event stream
  box_events::SeenEvents seen_;  // used by passes only
  RealTimeServer real_time_;     // used by the tracker's thread only
  ChangeTracker tracker_;
};

}  // namespace BOX
