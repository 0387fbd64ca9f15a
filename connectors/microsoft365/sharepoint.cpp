#include "connectors/microsoft365/sharepoint.h"

#include "common/text.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"
#include "connectors/microsoft365/usage_report.h"

namespace SHAREPOINT {
namespace {

// Only administrators may read the usage report. Everybody else must not see a full drive.
constexpr Usage kUnknownUsage = {.total = 1ULL << 51, .used = 1};

}  // namespace

std::string SharePoint::OptionForm() {
  const forms::Control follow = forms::Checkbox(
      "use_get_changes", "Use change notifications to update file/folder list", true);
  const forms::Control background = forms::Checkbox(
      "async_filelist",
      "Asynchronous file/folder list update (Turn on if you have a large number of files/folders)",
      false);
  const forms::Control paths =
      forms::Edit("manual_server_url", "Path (comma-separated. e.g., sites/sitename, teams/hr)")
          .With("default", "");
  return forms::Form()
      .Add(forms::Group("options", "Options", {follow, background}))
      .Add(forms::Bandwidth())
      .Add(forms::ConnectionTimeout())
      .Add(forms::Group("manual_server_url", "Custom Site Path", {paths}))
      .Text();
}

SharePoint::SharePoint(IProtocolManager* manager)
    : DriveApi(manager, kInfo, StoredTokens::kBoth),
      subscriptions_(*this, api_ + "/subscriptions"),
      tracker_(std::bind_front(&SharePoint::ReadChanges, this)),
      push_(*this, "sharepoint", tracker_, std::bind_front(&SharePoint::WatchLibraries, this)) {}

void SharePoint::JoinThreads() {
  push_.Stop();
  tracker_.Stop();  // before the listings are awaited: a pass can make the host start new ones
  background_.Join();
  subscriptions_.CloseWatch();
}

void SharePoint::OnOption(const std::string& key, const std::string& value) {
  background_.OnOption(key, value);
}

void SharePoint::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "use_get_changes") {
    SetFeature(kFeatureReportsChanges, BoolValue(entry));
  } else if (name == "async_filelist") {
    background_.Enable(BoolValue(entry));
  } else if (name == "manual_server_url") {
    std::vector<std::string> paths = tokenize(TextValue(entry), ',', Trimmed);
    std::erase(paths, "");
    const std::lock_guard lock(mutex_);
    custom_paths_ = std::move(paths);
  }
}

unsigned long long SharePoint::GetFeature() {
  const unsigned long long features = DriveApi::GetFeature();
  return background_.enabled() ? features | kFeatureAsyncListing : features;
}

AERROR SharePoint::GetType(char** out) {
  return out ? DriveApi::GetType(out) : AERROR::ACCESS_VIOLATION;
}

AERROR SharePoint::GetRootID(char* buf, int* len) {
  if (len && account().user.empty()) return AERROR::FS_NEED_AUTHORIZE;
  return DriveApi::GetRootID(buf, len);
}

AERROR SharePoint::FetchAccount(Account& account, bool /*first*/) {
  AERROR result =
      GetJson<SharePointExponentialBackoff>("Process", api_ + "/me", [&](const JsonObject& user) {
        account.id = user.TextAt("id");
        account.user = user.TextAt("displayName", account.user);
        if (account.user.empty()) account.user = "SharePoint";
      });
  if (result != AERROR::SUCCESS) return result;
  // Not everybody may open that site.
  result = GetJson<SharePointExponentialBackoff>(
      "Process", api_ + "/sites/root",
      [&](const JsonObject& site) { account.root_id = site.TextAt("webUrl", account.root_id); },
      {{http::kForbidden, AERROR::SUCCESS}, {http::kNotFound, AERROR::SUCCESS}});
  if (result != AERROR::SUCCESS) return result;

  const auto ask = [&](CURLImpl& curl) {
    return Get(curl, api_ + "/reports/getSharePointSiteUsageDetail(period='D7')");
  };
  _CURLRTN report;
  const bool reported =
      Query<SharePointExponentialBackoff>("Process", ask, {}, {}, {}, &report) == AERROR::SUCCESS;
  const Usage usage = reported ? ParseUsageReport(report.Body()) : kUnknownUsage;
  account.total = usage.total;
  account.used = usage.used;
  return AERROR::SUCCESS;
}

std::optional<std::string> SharePoint::GetUrl(const char* id) const {
  const std::optional<DriveItemId> parsed = DriveItemId::Parse(id);
  if (!parsed) return std::nullopt;
  return api_ + "/drives/" + parsed->drive +
         (parsed->item.empty() ? "/root" : "/items/" + parsed->item);
}

void Describe(const JsonObject& item, _FS_FILE_V2* out) {
  out->name = item.TextAt("name", out->name);
  out->attr = item.Find("file") ? kAttrFile : kAttrFolder;
  if (out->attr == kAttrFile) out->size = item.NumberAt("size", out->size);
  const std::string now = microsoft365::TimeNow();
  out->ctime = item.TextAt("createdDateTime", now);
  out->atime = out->mtime = item.TextAt("lastModifiedDateTime", now);
}

void SharePoint::FillData(const char* context, const JsonObject& item, _FS_FILE_V2* out) const {
  DriveItemId id = {item.TextAt("parentReference/driveId"), item.TextAt("id")};
  if (id.drive.empty()) id.drive = DriveItemId::Parse(context).value_or(DriveItemId()).drive;
  // Half an id would name the root of a library.
  if (id.drive.empty() || id.item.empty()) throw AERROR::JSON_ERROR;
  out->id = id.Text();
  Describe(item, out);
  if (out->attr == kAttrFolder) out->attr = FolderAttributesIn(id.drive);
}

AERROR SharePoint::CheckTakesItems(const char* folder) const {
  if (!folder) return AERROR::ACCESS_VIOLATION;
  return DriveItemId::Parse(folder) ? AERROR::SUCCESS : AERROR::FAILED;
}

microsoft365::DriveApi::Place SharePoint::PlaceOf(const char* id) {
  DriveItemId place = DriveItemId::Parse(id).value();
  if (place.item.empty()) place.item = GetDriveRootId(api_ + "/drives", place.drive);
  return {place.drive, place.item};
}

AERROR SharePoint::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  if (!*id) {
    *out = SitesFolder();
    return AERROR::SUCCESS;
  }
  const std::optional<ItemId> item = ItemId::Parse(id);
  if (item && (item->type == kSite || item->type == kVirtualFolder)) {
    out->id = id;
    return AERROR::SUCCESS;
  }
  return DriveApi::GetFileInfo(id, out, msg);
}

AERROR SharePoint::Read(const char* id, long long offset, long long length,
                        std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id) return AERROR::ACCESS_VIOLATION;
  const std::optional<std::string> url = GetUrl(id);
  if (!url) return AERROR::FAILED;
  RangedRead read(offset, length, std::move(handle), sink);
  const AERROR result = Query("Read", ContentRequest(*url, read));
  return read.ResultOrReadFailed(result);
}

}  // namespace SHAREPOINT
