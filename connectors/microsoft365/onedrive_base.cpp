#include "connectors/microsoft365/onedrive_base.h"

#include "common/text.h"

namespace microsoft365 {

AERROR OneDriveBase::GetFileList(const char* id, IFileList* sink, char** /*msg*/) {
  if (!sink) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> url = GetUrl(id);
  return url ? ListItems("GetFileList", *url + "/children", id, *sink) : AERROR::FAILED;
}

AERROR OneDriveBase::Read(const char* id, long long offset, long long length,
                          std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink,
                          char** /*msg*/) {
  const std::optional<std::string> url = GetUrl(id);
  if (!url) return AERROR::FAILED;
  RangedRead read(offset, length, std::move(handle), sink);
  return read.Result(Query("Read", ContentRequest(*url, read)));
}

std::optional<OneDriveBase::RemoteId> OneDriveBase::SplitRemoteId(const char* id) {
  const std::vector<std::string> pieces = tokenize(OrEmpty(id), '/');
  if (pieces.size() != 2 || pieces[1].empty()) return std::nullopt;
  return RemoteId{pieces[0], pieces[1]};
}

AERROR OneDriveBase::FetchAccount(Account& account, bool /*first*/) {
  return GetJson<BusyBackoff>("Process", OwnDriveUrl(), [&](const JsonObject& drive) {
    account.root_id = drive.GetObject("id");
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
  record.ctime = item.TextAt("createdDateTime", record.ctime);
  if (item.HasObject("lastModifiedDateTime")) {
    record.atime = record.mtime = item.TextAt("lastModifiedDateTime");
  }

  // A shared item has its times here, mostly its name, and everything else in the owner's drive.
  const std::optional<JsonObject> remote = item.Find("remoteItem");
  if (remote && remote->Find("id") && remote->Find("parentReference/driveId")) {
    record.id = remote->TextAt("parentReference/driveId") + "/" + remote->TextAt("id");
  }
  const JsonObject& target = remote ? *remote : item;
  // A notebook is a folder of sections, and a "package" to the service.
  const bool folder = target.HasObject("folder") || target.HasObject("package");
  record.attr = folder ? kAttrFolder : kAttrFile;
  if (folder && SplitRemoteId(record.id.c_str())) record.attr |= kAttrUnreported;
  record.size = folder ? 0 : static_cast<long long>(target.GetObject("size"));
  *out = std::move(record);
}

// Knows the root once RealRootId does, which a move there and a pass see to.
std::string OneDriveBase::ShownParentOf(const char* context, const JsonObject& item) {
  const std::string parent = item.TextAt("parentReference/id");
  if (parent.empty()) return parent;
  if (const std::optional<RemoteId> near = SplitRemoteId(context))
    return near->drive + "/" + parent;
  const std::lock_guard lock(root_mutex_);
  return parent == real_root_id_ ? kRoot : parent;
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
  if (const std::lock_guard lock(root_mutex_); !real_root_id_.empty()) return real_root_id_;
  const std::string id = FetchId("GetDriveRootId", OwnDriveUrl() + "/root");
  const std::lock_guard lock(root_mutex_);
  if (!id.empty()) real_root_id_ = id;
  return real_root_id_;
}

}  // namespace microsoft365
