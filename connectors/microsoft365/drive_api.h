#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <ranges>
#include <string>

#include "connectors/common/endpoints.h"
#include "connectors/common/oauth_service.h"
#include "connectors/common/part_upload.h"
#include "connectors/common/shown_items.h"
#include "connectors/microsoft365/graph_refusals.h"

namespace microsoft365 {

// The services throttle with either status, say for how long, and count what comes earlier against
// the client. An unmount waits for what is under way, hence the limit; and the account, which is
// asked for its free space all the time, doesn't wait as told at all.
struct ThrottledBackoff : BusyBackoff {
  ThrottledBackoff() { longest_told_ = std::chrono::minutes(1); }
};

// The requests on files and folders that SharePoint and both generations of OneDrive have in
// common. A connector adds how its ids lead to addresses and how it reads an item.
class DriveApi : public OAuthService {
 public:
  using OAuthService::OAuthService;

  // Of OneNote's files, of phones' photos and of some of Office's: see SizedFiles.
  static constexpr bool kMisstatesSizes = true;

  // drive_api.cpp
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override;

  // drive_upload.cpp. Replaces only the file that the record's id names: a new one finds its name
  // free, or gets ALREADY_EXISTS. So does a large one for which somebody has saved another version
  // while it went up, unless it may replace any.
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

  // For the requests of the objects that work for a connector.
  using OAuthService::Perform;

  // HttpConnector's, with the policy above.
  template <class Policy = ThrottledBackoff>
  AERROR Query(const char* name, const RequestBuilder& builder, const StatusHandlers& classes = {},
               StatusHandlers exact = {}, TransportErrors errors = {}, _CURLRTN* copy = nullptr) {
    return OAuthService::Query<Policy>(name, builder, classes, std::move(exact), std::move(errors),
                                       copy);
  }

  // A signed GET whose answer goes to `read` (see OnJson). Each attempt reads `url` anew.
  template <class Policy = ThrottledBackoff, class Read>
  AERROR GetJson(const char* name, const std::string& url, Read read, StatusHandlers exact = {}) {
    const auto ask = [&](CURLImpl& curl) {
      curl.AddHeader("Accept", "application/json");
      return Get(curl, url);
    };
    return Query<Policy>(name, ask, OnJson(std::move(read)), std::move(exact));
  }

 protected:
  const RefusalTable* refusals() const override { return &kGraphRefusals; }

  // How files go up that are too large for one request.
  struct UploadSession {
    long long from_size;
    const char* action;
    const char* conflict_option;  // "fail" spares what has the name
    JsonObject item;              // what the opening request says about the file
  };

  // The address of an item; nothing for an id that names none on the service.
  virtual std::optional<std::string> GetUrl(const char* id) const = 0;
  // Fills `out` from an item in the same drive as the item `context`, which may be null. Throws for
  // an unreadable one, and `out` stays as it was.
  virtual void FillData(const char* context, const JsonObject& item, _FS_FILE_V2* out) const = 0;
  // The id by which the host knows the folder of such an item; empty when it cannot be told.
  virtual std::string ShownParentOf(const char* context, const JsonObject& item) = 0;
  // The refusal when `folder` is one of the connector's own making, else SUCCESS.
  virtual AERROR CheckTakesItems(const char* folder) const = 0;
  // Where an item lies, by the service's own ids. What can't be had is empty.
  struct Place {
    std::string drive;
    std::string item;
  };
  virtual Place PlaceOf(const char* id) = 0;
  // By default as Graph wants it.
  virtual UploadSession SessionFor(const std::string& name) const;
  // Null for a connector that reports no changes.
  virtual ShownItems* shown() { return nullptr; }

  // Hands the entries of all pages to `take`. An answer without entries is a failure, because the
  // host would take it for an empty folder.
  AERROR ListPages(const char* name, std::string url,
                   const std::function<void(const JsonObject& entry)>& take) {
    return GetJson(name, url, [&](const JsonObject& page) {
      if (!page["value"].IsArray()) return AERROR::FAILED;
      const std::vector<JsonObject> entries = page.ItemsAt("value");
      for (const JsonObject& entry : std::views::reverse(entries)) take(entry);
      url = page.TextAt("@odata.nextLink");
      return url.empty() ? AERROR::SUCCESS : AERROR::RETRY;
    });
  }

  // FillData for one entry of many, which is skipped when it is unreadable.
  std::optional<_FS_FILE_V2> RecordOf(const char* context, const JsonObject& item) const;
  // The id of the item at `url`; empty when it cannot be had.
  std::string FetchId(const char* name, const std::string& url);
  // The builder for a Read of the item at `url`.
  RequestBuilder ContentRequest(const std::string& url, RangedRead& read) const;

 private:
  AERROR CheckParent(const char* operation, const char* parent, const _FS_FILE_V2& record) const;
  StatusHandlers Fills(const char* context, _FS_FILE_V2* record) const;
  AERROR Remember(AERROR result, const char* folder, const _FS_FILE_V2& record);

  // Where a file is to be stored.
  struct Target {
    std::string url;              // of the file, up to the name of the action
    std::string id = {};          // of the one that is replaced
    bool in_any_version = false;  // even if that changes meanwhile
    bool at_once = false;         // in one request, whatever its size
    std::string item_url() const { return url.substr(0, url.rfind('/')); }
    bool must_be_new() const { return id.empty(); }
    // Somebody may save the file while a busy service has us wait.
    bool caller_repeats() const { return !must_be_new() && !in_any_version; }
  };

  AERROR Store(const Target& target, const char* parent, std::shared_ptr<_FS_HANDLE> handle,
               ICacheIO& source, _FS_FILE_V2* record);
  AERROR StoreAtOnce(Target target, const char* parent, std::shared_ptr<_FS_HANDLE> handle,
                     ICacheIO& source, _FS_FILE_V2* record);
  AERROR FindHolder(const std::string& url, const char* parent, _FS_FILE_V2* record);
  AERROR UploadSimpleItem(const Target& target, const UploadSession& session, _UPLOADCTX& content,
                          const StatusHandlers& stored);
  AERROR UploadLargeItem(const Target& target, const UploadSession& session, PartUpload& parts,
                         const StatusHandler& stored);
  AERROR OpenSession(const Target& target, const UploadSession& session, std::string& upload_url);
  bool HasPiece(const std::string& upload_url, const PartUpload& parts);
  void CancelBrokenSession(const std::string& url);

  std::mutex sessions_mutex_;
  std::map<std::string, std::string> broken_sessions_;  // their addresses, by that of the file
};

// The record of a folder that only the connector knows. All its times are `time`.
_FS_FILE_V2 MadeUpFolder(std::string id, std::string name, const std::string& time);
std::string TimeNow();

inline std::string GraphEndpoint() { return Endpoint("graph", "https://graph.microsoft.com"); }

}  // namespace microsoft365
