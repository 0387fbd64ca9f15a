// The tree of sites and libraries, and the folders in them.
#include <algorithm>

#include "common/log.h"
#include "common/url.h"
#include "common/virtual_item.h"
#include "connectors/microsoft365/sharepoint.h"

namespace SHAREPOINT {
namespace {

// The search also finds sites below sites, which show in the folder of their own parent.
bool IsSubSite(const JsonObject& site) {
  constexpr int kSlashesOfTopSite = 4;  // "https://tenant/sites/team"
  if (site.Find("siteCollection")) return false;
  std::string url = site.TextAt("webUrl");
  if (url.ends_with('/')) url.pop_back();
  return std::ranges::count(url, '/') > kSlashesOfTopSite;
}

// No feed tells of new sites and libraries.
_FS_FILE_V2 UnreportedFolder(const std::string& id, const char* name, const std::string& time) {
  _FS_FILE_V2 folder = microsoft365::MadeUpFolder(MakeId(id, kVirtualFolder), name, time);
  folder.attr |= kAttrVirtual | kAttrUnreported | kAttrTakesNoFiles;
  return folder;
}

void AddSiteOrLibrary(std::string id, const JsonObject& item, IFileList& sink,
                      unsigned attr = kAttrFolder | kAttrVirtual | kAttrTakesNoFiles) {
  _FS_FILE_V2 record;
  record.id = std::move(id);
  Describe(item, &record);
  record.attr = attr;
  if (record.name.empty()) record.name = item.TextAt("displayName");  // as the root site has it
  sink.AddFile(&record);
}

}  // namespace

_FS_FILE_V2 SharePoint::SitesFolder() const {
  return UnreportedFolder(kAllSites, "Sites", created_);
}

std::vector<std::string> SharePoint::custom_paths() const {
  const std::lock_guard lock(mutex_);
  return custom_paths_;
}

AERROR SharePoint::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id) return AERROR::ACCESS_VIOLATION;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], async_filelist_ [%d]", __func__, id,
         background_.enabled());
  if (*id)
    return background_.Run(id, sink,
                           std::bind_front(&SharePoint::ListFolder, this, std::string(id)));
  if (!sink) return AERROR::INVALID_PARAMETER;
  const _FS_FILE_V2 sites = SitesFolder();
  const _FS_FILE_V2 custom = UnreportedFolder(kCustomSites, "Custom Sites", created_);
  sink->AddFile(&sites);
  if (!custom_paths().empty()) sink->AddFile(&custom);
  return AERROR::SUCCESS;
}

AERROR SharePoint::ListFolder(const std::string& id, IFileList& sink) {
  if (const std::optional<std::string> url = GetUrl(id.c_str())) {
    ShownItems::Listing listing(tracker_.shown(), id, &sink);
    return ListPages("GetFileList", *url + "/children", [&](const JsonObject& item) {
      if (const auto record = RecordOf(id.c_str(), item)) listing.AddFile(&*record);
    });
  }
  const std::optional<ItemId> folder = ItemId::Parse(id.c_str());
  if (folder && folder->type == kSite) {
    ListSite(folder->id, sink);
    return AERROR::SUCCESS;
  }
  if (!folder || folder->type != kVirtualFolder) return AERROR::FAILED;
  return folder->id == kCustomSites ? AddCustomSites(sink) : ListSitesOrLibraries(*folder, sink);
}

void SharePoint::ListSite(const std::string& site, IFileList& sink) {
  FollowSite(site);
  const std::string url = api_ + "/sites/" + site, now = microsoft365::TimeNow();
  for (const _FS_FILE_V2& record : {UnreportedFolder(url + "/drives", "Drives", now),
                                    UnreportedFolder(url + "/sites", "Sites", now)}) {
    sink.AddFile(&record);
  }
}

AERROR SharePoint::ListSitesOrLibraries(const ItemId& folder, IFileList& sink) {
  const bool search = folder.id == kAllSites;
  const bool libraries = folder.id.ends_with("/drives");
  const auto take = [&](const JsonObject& item) {
    const std::string id = item.TextAt("id");
    if (id.empty() || (search && IsSubSite(item))) return;
    if (!libraries) return AddSiteOrLibrary(MakeId(id, kSite), item, sink);
    const bool documents = item.TextAt("driveType") == "documentLibrary";
    const DriveItemId top = {id, documents ? GetDriveRootId(folder.id, id) : ""};
    AddSiteOrLibrary(top.Text(), item, sink, FolderAttributesIn(id));
  };
  return ListPages("GetFileList", search ? api_ + "/sites?search=*" : folder.id, take);
}

// That of the tenant's sites; people's own ones have another. Empty while it can't be had.
std::string SharePoint::FindHost() {
  std::string url = account().root_id;
  const auto take = [&](const JsonObject& site) {
    const std::string its_url = site.TextAt("webUrl");
    if (its_url.find("/personal/") == std::string::npos) url = its_url;
  };
  if (url.empty()) static_cast<void>(ListPages("FindHost", api_ + "/sites?search=*", take));
  return url.empty() ? url : SplitUrl(url).host;
}

AERROR SharePoint::AddCustomSites(IFileList& sink) {
  const std::string host = FindHost();
  if (host.empty()) return AERROR::FAILED;
  for (const std::string& path : custom_paths()) {
    const AERROR result = GetJson(
        "AddCustomSites", api_ + "/sites/" + host + ":/" + path, [&](const JsonObject& site) {
          if (IsSubSite(site)) return;
          AddSiteOrLibrary(MakeId(site.GetObject("id"), kSite), site, sink);
        });
    // That there is no such site doesn't speak of the folder.
    if (result == AERROR::FILE_NOT_FOUND) return AERROR::FAILED;
    if (result != AERROR::SUCCESS) return result;
  }
  return AERROR::SUCCESS;
}

// Empty while it cannot be had. A library that is met here for the first time gets watched.
std::string SharePoint::GetDriveRootId(const std::string& drives_url, const std::string& drive) {
  std::unique_lock lock(mutex_);
  const auto [library, is_new] = library_roots_.try_emplace(drive);
  if (!library->second.empty()) return library->second;
  lock.unlock();
  if (is_new) push_.WatchAgain();
  const std::string root = FetchId("GetDriveRootId", drives_url + "/" + drive + "/root");
  lock.lock();
  if (!root.empty()) library->second = root;
  return library->second;
}

}  // namespace SHAREPOINT
