#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "common/closed_folder.h"
#include "common/learned_features.h"
#include "connectors/common/background_listing.h"
#include "connectors/common/change_tracker.h"
#include "connectors/common/push_changes.h"
#include "connectors/microsoft365/delta_feed.h"
#include "connectors/microsoft365/sharepoint_ids.h"
#include "connectors/microsoft365/subscriptions.h"

namespace SHAREPOINT {

using SharePointExponentialBackoff = BusyBackoff;  // for the account

// A tenant's SharePoint through Microsoft Graph, as one tree:
//
//   Sites, Custom Sites / a site / Drives / a library / its folders and files
//                                / Sites  / a sub-site / ...
//
// Only what lies in a library can be changed. Changes made elsewhere are followed in the default
// library of each site that has been listed; the other libraries are left to the host to list
// again.
class SharePoint : public microsoft365::DriveApi {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "sharepoint",
      .module = "sharepoint",
      .auth_type = kAuthOAuth2,
      .features = kFeatureTrueTimes | kFeatureServerTimes | kFeatureReportsChanges |
                  kFeatureMoveDropsReplaced | kFeatureRootTakesNoFiles,
  };
  static std::string OptionForm();

  explicit SharePoint(IProtocolManager* manager);

  // sharepoint.cpp
  unsigned long long GetFeature() override;
  AERROR GetType(char** out) override;
  AERROR GetRootID(char* buf, int* len) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;

  // sharepoint_listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;

  // sharepoint_changes.cpp
  AERROR SetChangesCallback(IFileChanges* sink) override;
  AERROR GetChanges(IFileChanges* sink, char** msg) override;

 private:
  // The account's `root_id` is the web address of the tenant's root site, or empty.
  AERROR FetchAccount(Account& account, bool first) override;
  void OnOption(const std::string& key, const std::string& value) override;
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  void JoinThreads() override;
  std::optional<std::string> GetUrl(const char* id) const override;
  void FillData(const char* context, const JsonObject& item, _FS_FILE_V2* out) const override;
  std::string ShownParentOf(const char* context, const JsonObject& item) override;
  AERROR CheckTakesItems(const char* folder) const override;
  Place PlaceOf(const char* id) override;
  ShownItems* shown() override { return &tracker_.shown(); }

  _FS_FILE_V2 SitesFolder() const;
  std::vector<std::string> custom_paths() const;
  AERROR ListFolder(const std::string& id, IFileList& sink);
  void ListSite(const std::string& site, IFileList& sink);
  AERROR ListSitesOrLibraries(const ItemId& folder, IFileList& sink);
  std::string FindHost();
  AERROR AddCustomSites(IFileList& sink);
  std::string GetDriveRootId(const std::string& drives_url, const std::string& drive);

  void FollowSite(const std::string& site);
  unsigned FolderAttributesIn(const std::string& drive) const;
  AERROR ReadChanges(ChangeReport& report);
  void Report(const JsonObject& item, ChangeReport& report);
  std::optional<std::chrono::seconds> WatchLibraries(const std::string& webhook_url);

  const std::string api_ = microsoft365::GraphEndpoint() + "/v1.0";
  const std::string created_ = microsoft365::TimeNow();
  std::atomic<IFileChanges*> sink_ = nullptr;

  mutable std::mutex mutex_;  // guards these four; never held during a request or a report
  std::vector<std::string> custom_paths_;
  // By site. Entries never go, and once here a feed is used by passes only.
  std::map<std::string, microsoft365::DeltaFeed> feeds_;
  std::set<std::string> default_libraries_;           // the drives that those feeds tell of
  std::map<std::string, std::string> library_roots_;  // by drive; empty while unknown

  Subscriptions subscriptions_;  // used by the thread of push_ while that runs
  ChangeTracker tracker_;
  PushChanges push_;
  BackgroundListing background_;
};

// Name, kind, size and times of any of Graph's items. A missing time is now.
void Describe(const JsonObject& item, _FS_FILE_V2* out);

}  // namespace SHAREPOINT
