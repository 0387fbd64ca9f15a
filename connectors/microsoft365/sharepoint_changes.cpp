// Following changes made elsewhere: a poll or a push message starts a pass over the listed sites.
#include "common/log.h"
#include "connectors/microsoft365/sharepoint.h"

namespace SHAREPOINT {

using microsoft365::DeltaFeed;

AERROR SharePoint::SetChangesCallback(IFileChanges* sink) {
  sink_ = sink;
  background_.SetSink(sink);
  if (!sink) return tracker_.Detach();
  if (GetFeature() & kFeatureReportsChanges) {
    tracker_.Poll(sink);
    push_.Start();
  }
  return AERROR::SUCCESS;
}

// Reports go to the sink of SetChangesCallback. A site that fails is read again by the next pass.
AERROR SharePoint::GetChanges(IFileChanges* sink, char** /*msg*/) {
  if (!sink || !sink_) return AERROR::FAILED;
  if (tracker_.RunPass(sink_) != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogProtocol, "%s: not all sites could be read", __func__);
  }
  return AERROR::SUCCESS;
}

// The feed starts before anything in the site is listed, so that no change falls in between.
void SharePoint::FollowSite(const std::string& site) {
  if (const std::lock_guard lock(mutex_); feeds_.contains(site)) return;
  const std::string url = api_ + "/sites/" + site + "/drive";
  DeltaFeed feed(*this, url);
  const bool started = feed.Start() == AERROR::SUCCESS;
  const std::string library = FetchId("GetDefaultDriveId", url);
  std::unique_lock lock(mutex_);
  feeds_.emplace(site, std::move(feed));
  if (!library.empty()) default_libraries_.insert(library);
  lock.unlock();
  if (!started) tracker_.Wake();  // the next pass tries again, and with push none may be due
}

unsigned SharePoint::FolderAttributesIn(const std::string& drive) const {
  const std::lock_guard lock(mutex_);
  return default_libraries_.contains(drive) ? kAttrFolder : kAttrFolder | kAttrUnreported;
}

AERROR SharePoint::ReadChanges(ChangeReport& report) {
  std::vector<DeltaFeed*> feeds;
  std::unique_lock lock(mutex_);
  for (auto& [site, feed] : feeds_) feeds.push_back(&feed);
  lock.unlock();

  AERROR outcome = AERROR::SUCCESS;
  for (DeltaFeed* feed : feeds) {
    const AERROR result = feed->Read(report, [&](const JsonObject& item) { Report(item, report); });
    // A failure slows the passes down, which a site without a library must not do to the others.
    if (result != AERROR::SUCCESS && result != AERROR::FILE_NOT_FOUND) outcome = result;
  }
  return outcome;
}

void SharePoint::Report(const JsonObject& item, ChangeReport& report) {
  const std::string parent = ShownParentOf(nullptr, item);
  // Its folder may be a library's root that cannot be had now. The page fails and is read again.
  if (parent.empty() && !item.TextAt("parentReference/id").empty()) throw AERROR::FAILED;
  if (item.Find("deleted")) {
    const DriveItemId gone = {item.TextAt("parentReference/driveId"), item.TextAt("id")};
    if (!gone.item.empty()) report.Removed(parent, gone.Text(), nullptr, '|');
  } else if (!parent.empty()) {
    const std::optional<_FS_FILE_V2> record = RecordOf(parent.c_str(), item);
    if (record && !record->name.empty()) report.Added(parent, *record);
  }
}

std::string SharePoint::ShownParentOf(const char* /*context*/, const JsonObject& item) {
  const DriveItemId parent = {item.TextAt("parentReference/driveId"),
                              item.TextAt("parentReference/id")};
  if (parent.item.empty()) return {};
  const std::string whole_drive = MakeId(parent.drive, kDrive);
  if (tracker_.shown().IsListed(parent.Text()) || !tracker_.shown().IsListed(whole_drive)) {
    return parent.Text();
  }
  const std::string root = GetDriveRootId(api_ + "/drives", parent.drive);
  if (root.empty()) return root;
  return root == parent.item ? whole_drive : parent.Text();
}

std::optional<std::chrono::seconds> SharePoint::WatchLibraries(const std::string& webhook_url) {
  std::vector<std::string> drives;
  std::unique_lock lock(mutex_);
  for (const auto& [drive, root] : library_roots_) drives.push_back(drive);
  lock.unlock();
  return subscriptions_.Keep(drives, webhook_url);
}

}  // namespace SHAREPOINT
