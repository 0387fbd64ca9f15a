#include "connectors/microsoft365/onedrive_base.h"

#include "common/text.h"

namespace microsoft365 {

AERROR OneDriveBase::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!sink) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> url = GetUrl(id);
  return url ? ListItems("GetFileList", *url + "/children", id, *sink) : AERROR::FAILED;
}

// An entry doesn't tell what has happened to its item since.
AERROR OneDriveBase::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const std::optional<RemoteId> remote = SplitRemoteId(id);
  if (!out || !remote || remote->entry.empty()) return DriveApi::GetFileInfo(id, out, msg);
  _FS_FILE_V2 item = *out, entry;
  AERROR result = DriveApi::GetFileInfo((remote->drive + "/" + remote->item).c_str(), &item, msg);
  if (remote->entry == kShared) {
    item.parents = {kShared};
  } else if (result == AERROR::SUCCESS) {
    result = DriveApi::GetFileInfo(remote->entry.c_str(), &entry, msg);
    item.name = entry.name;
    item.parents = entry.parents;
  }
  if (result != AERROR::SUCCESS) return result;
  item.id = id;
  *out = std::move(item);
  return result;
}

AERROR OneDriveBase::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  return AtEntry(id,
                 [&](const char* entry) { return DriveApi::Rename(entry, folder, record, msg); });
}

AERROR OneDriveBase::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  return AtEntry(id, [&](const char* entry) { return DriveApi::Move(entry, folder, record, msg); });
}

AERROR OneDriveBase::Delete(_FS_FILE_V2* record, char** msg) {
  if (!record) return AERROR::INVALID_PARAMETER;
  return AtEntry(record->id.c_str(), [&](const char* entry) {
    _FS_FILE_V2 gone = *record;
    gone.id = entry;
    const AERROR result = DriveApi::Delete(&gone, msg);
    if (result == AERROR::SUCCESS && shown()) shown()->Forget(record->id);
    return result;
  });
}

AERROR OneDriveBase::AtEntry(const char* id,
                             const std::function<AERROR(const char* entry)>& change) {
  const std::optional<RemoteId> remote = SplitRemoteId(id);
  if (!remote || remote->entry.empty()) return change(id);
  // That list is the service's own.
  return remote->entry == kShared ? AERROR::ACCESS_DENIED : change(remote->entry.c_str());
}

AERROR OneDriveBase::Read(const char* id, long long offset, long long length,
                          std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  const ExplainRefusals explain(msg);
  const std::optional<std::string> url = GetUrl(id);
  if (!url) return AERROR::FAILED;
  RangedRead read(offset, length, std::move(handle), sink);
  return read.Result(Query("Read", ContentRequest(*url, read)));
}

std::optional<OneDriveBase::RemoteId> OneDriveBase::SplitRemoteId(const char* id) {
  const std::vector<std::string> pieces = tokenize(OrEmpty(id), '/');
  if (pieces.size() < 2 || pieces[0].empty() || pieces[1].empty()) return std::nullopt;
  // The entry may lie in somebody else's drive, too.
  const size_t own = pieces[0].size() + pieces[1].size() + 2;
  return RemoteId{pieces[0], pieces[1], pieces.size() > 2 ? id + own : ""};
}

AERROR OneDriveBase::FetchAccount(Account& account, bool /*first*/) {
  return GetJson<BusyBackoff>("Process", OwnDriveUrl(), [&](const JsonObject& drive) {
    account.root_id = drive.GetObject("id");
    account.id = account.root_id;
    // Neither the owner nor the quota is sure to be told.
    account.user = drive.TextAt("owner/user/displayName", "OneDrive for Business");
    const long long total = drive.NumberAt("quota/total");
    account.total = total > 0 ? total : total_space();
    account.used = std::max(total - drive.NumberAt("quota/remaining"), 1LL);
  });
}

std::optional<std::string> OneDriveBase::GetUrl(const char* id) const {
  if (!id) return OwnDriveUrl() + "/root";
  if (const std::optional<RemoteId> remote = SplitRemoteId(id)) {
    return DrivesUrl() + "/" + remote->drive + "/items/" + remote->item;
  }
  return OwnDriveUrl() + "/items/" + id;
}

void OneDriveBase::FillData(const char* context, const JsonObject& item, _FS_FILE_V2* out) const {
  _FS_FILE_V2 record = *out;
  record.id = item.GetObject("id");
  if (const std::optional<RemoteId> near = SplitRemoteId(context)) {
    record.id = near->drive + "/" + record.id;
  }
  record.name = item.GetObject(item.Find("name") ? "name" : "remoteItem/name");

  // An entry has the name, and everything else is the item's. The list of shared items may tell
  // only the entry's times.
  const std::optional<JsonObject> remote = item.Find("remoteItem");
  if (remote && remote->Find("id") && remote->Find("parentReference/driveId")) {
    const std::string id = remote->TextAt("parentReference/driveId") + "/" + remote->TextAt("id");
    const bool is_listed = std::string_view(OrEmpty(context)) == kShared;
    const std::string shown = id + "/" + (is_listed ? kShared : record.id);
    const std::lock_guard lock(mutex_);
    shown_as_[id] = shown;
    if (!is_listed) shown_as_[record.id] = shown;
    record.id = shown;
  }
  const JsonObject& target = remote ? *remote : item;
  for (const JsonObject* const told : {&item, &target}) {
    record.ctime = told->TextAt("createdDateTime", record.ctime);
    if (told->Find("lastModifiedDateTime")) {
      record.atime = record.mtime = told->TextAt("lastModifiedDateTime");
    }
  }
  // A notebook is a folder of sections, and a "package" to the service.
  const bool folder = target.HasObject("folder") || target.HasObject("package");
  record.attr = folder ? kAttrFolder : kAttrFile;
  if (folder && SplitRemoteId(record.id.c_str())) record.attr |= kAttrUnreported;
  record.size = folder ? 0 : static_cast<long long>(target.GetObject("size"));
  *out = std::move(record);
}

std::string OneDriveBase::ShownParentOf(const char* context, const JsonObject& item) {
  const std::string parent = item.TextAt("parentReference/id");
  if (parent.empty()) return parent;
  const std::optional<RemoteId> near = SplitRemoteId(context);
  return ShownAs(near ? near->drive + "/" + parent : parent);
}

AERROR OneDriveBase::CheckTakesItems(const char* folder) const {
  const std::string_view id = OrEmpty(folder);
  return id == kVirtualRoot || id == kShared ? AERROR::ACCESS_DENIED : AERROR::SUCCESS;
}

DriveApi::Place OneDriveBase::PlaceOf(const char* id) {
  if (const std::optional<RemoteId> remote = SplitRemoteId(id))
    return {remote->drive, remote->item};
  // The service takes that word in addresses only.
  const bool is_root = !id || !*id || std::string_view(id) == kRoot;
  return {account().root_id, is_root ? RealRootId() : id};
}

AERROR OneDriveBase::ListItems(const char* name, std::string url, const char* context,
                               IFileList& sink) {
  return ListPages(name, std::move(url), [&](const JsonObject& item) {
    if (const std::optional<_FS_FILE_V2> record = RecordOf(context, item)) sink.AddFile(&*record);
  });
}

std::string OneDriveBase::RealRootId() {
  if (const std::lock_guard lock(mutex_); !real_root_id_.empty()) return real_root_id_;
  const std::string id = FetchId("GetDriveRootId", OwnDriveUrl() + "/root");
  const std::lock_guard lock(mutex_);
  if (id.empty()) return real_root_id_;
  shown_as_[id] = kRoot;
  return real_root_id_ = id;
}

// Knows the root once RealRootId does, which a move there and a pass see to.
std::string OneDriveBase::ShownAs(const std::string& id) const {
  const std::lock_guard lock(mutex_);
  const auto shown = shown_as_.find(id);
  return shown == shown_as_.end() ? id : shown->second;
}

}  // namespace microsoft365
