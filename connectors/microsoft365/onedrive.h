// OneDrive through Microsoft Graph.
#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "common/closed_folder.h"
#include "common/learned_features.h"
#include "connectors/common/change_tracker.h"
#include "connectors/microsoft365/delta_feed.h"
#include "connectors/microsoft365/onedrive_base.h"

namespace ONEDRIVEBIZ {

// While shared items are shown, the root holds "My Drive" and "Shared with me". Changes are
// followed in the user's own drive; what others share is left to the host to list again.
class OneDriveBiz : public microsoft365::OneDriveBase {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "onedrivebiz_v2",
      .module = "onedrivebiz2",
      .auth_type = kAuthOAuth2,
      .features = kFeatureTrueTimes | kFeatureServerTimes | kFeatureReportsChanges |
                  kFeatureMoveDropsReplaced,
  };
  static std::string OptionForm();

  explicit OneDriveBiz(IProtocolManager* manager, const ConnectorInfo& info = kInfo);

  unsigned long long GetFeature() override {
    return OneDriveBase::GetFeature() | (show_shared_ ? kFeatureRootTakesNoFiles : 0);
  }
  AERROR GetRootID(char* buf, int* len) override;
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR GetShareableLink(_FS_FILE_V2* record, std::string& link) override;
  AERROR SetChangesCallback(IFileChanges* sink) override;
  AERROR GetChanges(IFileChanges* sink, char** msg) override;

 private:
  std::string OwnDriveUrl() const override { return api_ + "/me/drive"; }
  std::string DrivesUrl() const override { return api_ + "/drives"; }
  ShownItems* shown() override { return &tracker_.shown(); }
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  void JoinThreads() override { tracker_.Stop(); }

  _FS_FILE_V2 VirtualFolder(const char* id, const char* name) const;
  AERROR ReadChanges(ChangeReport& report);

  const std::string api_ = microsoft365::GraphEndpoint() + "/v1.0";
  const std::string created_ = microsoft365::TimeNow();
  std::atomic<bool> show_shared_ = true;

  std::once_flag feed_started_;
  microsoft365::DeltaFeed feed_;  // once started, used by passes only
  ChangeTracker tracker_;
};

}  // namespace ONEDRIVEBIZ

namespace ONEDRIVE {

// A personal account differs in nothing but its type.
class OneDrive : public ONEDRIVEBIZ::OneDriveBiz {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "onedrive_v2",
      .module = OneDriveBiz::kInfo.module,
      .auth_type = kAuthOAuth2,
      .features = OneDriveBiz::kInfo.features,
  };

  explicit OneDrive(IProtocolManager* manager) : OneDriveBiz(manager, kInfo) {}
};

}  // namespace ONEDRIVE
