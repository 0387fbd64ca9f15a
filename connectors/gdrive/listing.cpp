// Listing folders and looking items up.
#include <algorithm>
#include <ranges>

#include "common/text.h"
#include "connectors/common/item_path.h"
#include "connectors/gdrive/gdrive.h"

namespace GOOGLE {
namespace {

constexpr int kEntriesPerPage = 100;

std::string SearchFor(const std::string& folder) {
  if (folder == kSharedId) return "trashed = false and sharedWithMe";
  return InFolder(folder) + " and trashed = false";
}

// What is shared with the user and lies in a folder that they can see is shown in that folder only.
bool LiesElsewhere(const JsonObject& item, const std::string& folder) {
  const std::vector<JsonObject> parents = item.ItemsAt("parents");
  return !parents.empty() &&
         std::ranges::none_of(parents, [&](const std::string& parent) { return parent == folder; });
}

}  // namespace

AERROR GoogleDrive::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  const std::string folder = id;
  if (folder == kTeamDrivesId) return ListSharedDrives(*sink);
  if (folder != kVirtualRootId) return ListFolder(folder, *sink);
  if (!HasVirtualRoot()) return ListFolder(account().root_id, *sink);
  ListVirtualRoot(*sink);
  return AERROR::SUCCESS;
}

void GoogleDrive::ListVirtualRoot(IFileList& sink) const {
  std::unique_lock lock(mutex_);
  const _FS_FILE_V2 root = root_item_;
  lock.unlock();
  if (use_team_drive_) sink.AddFile(&teamdrive_item_);
  if (show_shared_) sink.AddFile(&shared_item_);
  sink.AddFile(&root);
}

AERROR GoogleDrive::ListSharedDrives(IFileList& sink) {
  tracker_.shown().Listed(kTeamDrivesId);
  return ListPages("/teamdrives", {}, "teamDrives", [&](const JsonObject& drive) {
    _FS_FILE_V2 record;
    record.id = drive.TextAt("id");
    record.name = WithoutSlashes(drive.TextAt("name"));
    record.attr = kAttrFolder;
    NoteSharedDrive(record.id);
    sink.AddFile(&record);
  });
}

AERROR GoogleDrive::ListFolder(const std::string& folder, IFileList& sink) {
  if (tracker_.shown().ListedFolders().empty()) NoteSharedDriveOf(folder);
  FollowSharedDrive(folder);
  ShownItems::Listing listing(tracker_.shown(), folder, &sink);
  const auto show = [&](const JsonObject& item) {
    if (LiesElsewhere(item, folder)) return;
    if (_FS_FILE_V2 record; FillData(item, &record)) {
      listing.AddFile(&record);
    } else {
      NoteUnshownItemIn(folder);
    }
  };
  return ListPages("/files",
                   {{"q", SearchFor(folder)},
                    {"fields", "nextPageToken,files(" + kRecordFields + ")"},
                    {"supportsAllDrives", "true"},
                    {"includeItemsFromAllDrives", "true"}},
                   "files", show);
}

AERROR GoogleDrive::ListPages(const char* collection, const CURLImpl::Arguments& arguments,
                              const char* member,
                              const std::function<void(const JsonObject&)>& visit) {
  std::string token;
  const auto ask = [&](CURLImpl& curl) {
    for (const auto& [name, value] : arguments) curl.AddQuery(name, value);
    curl.AddQuery("pageSize", kEntriesPerPage);
    if (!token.empty()) curl.AddQuery("pageToken", token);
    return Get(curl, api_ + collection);
  };
  const auto read = [&](const JsonObject& page) {
    if (!page[member].IsArray()) return AERROR::FAILED;
    const std::vector<JsonObject> entries = page.ItemsAt(member);
    std::ranges::for_each(std::views::reverse(entries), visit);
    token = CURLImpl::Unescape(page.TextAt("nextPageToken"));
    return token.empty() ? AERROR::SUCCESS : AERROR::RETRY;
  };
  return Ask("GetFileList", ask, OnJson(read), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

void GoogleDrive::NoteUnshownItemIn(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  partly_shown_.insert(folder);
}

bool GoogleDrive::HoldsUnshownItems(const std::string& folder) const {
  const std::lock_guard lock(mutex_);
  return partly_shown_.contains(folder);
}

AERROR GoogleDrive::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  std::string wanted = id;
  if (wanted == kVirtualRootId && !HasVirtualRoot()) wanted = account().root_id;
  for (const _FS_FILE_V2* fixed : {&virtual_root_item_, &shared_item_, &teamdrive_item_}) {
    if (fixed->id != wanted) continue;
    *out = *fixed;
    return AERROR::SUCCESS;
  }
  JsonObject item;
  if (const AERROR result = LookUp(wanted, item); result != AERROR::SUCCESS) return result;
  return FillData(item, out) ? AERROR::SUCCESS : AERROR::FAILED;
}

// Also finds what is in the bin.
AERROR GoogleDrive::LookUp(const std::string& id, JsonObject& item) {
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, kRecordAndTrashFields);
    return Get(curl, FileUrl(id));
  };
  return Ask("GetFileInfo", ask, OnJson([&](const JsonObject& answer) { item = answer; }),
             {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

// No permission changes: the link works for those who may see the item already.
AERROR GoogleDrive::GetShareableLink(_FS_FILE_V2* record, std::string& link) {
  if (!record) return AERROR::INVALID_PARAMETER;
  if (IsVirtualId(record->id)) return AERROR::ACCESS_DENIED;
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, "webViewLink");
    return Get(curl, FileUrl(record->id));
  };
  return Ask("GetShareableLink", ask,
             OnJson([&](const JsonObject& item) { link = item.TextAt("webViewLink"); }));
}

}  // namespace GOOGLE
