#include "connectors/microsoft365/onedrive.h"

#include "common/log.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"
#include "connectors/common/root_record.h"

namespace ONEDRIVEBIZ {
namespace {
constexpr char kSharedName[] = "Shared with me";
}

std::string OneDriveBiz::OptionForm() {
  return forms::Form()
      .Add(forms::Group("options", "Options",
                        {forms::Checkbox("show_shared", "Show shared file/folders", true)}))
      .Add(forms::Bandwidth())
      .Add(forms::ConnectionTimeout())
      .Text();
}

OneDriveBiz::OneDriveBiz(IProtocolManager* manager, const ConnectorInfo& info)
    : OneDriveBase(manager, info, StoredTokens::kBoth),
      feed_(*this, OwnDriveUrl()),
      tracker_(std::bind_front(&OneDriveBiz::ReadChanges, this)) {}

void OneDriveBiz::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "show_shared") show_shared_ = BoolValue(entry);
}

AERROR OneDriveBiz::GetRootID(char* buf, int* len) {
  return CopyText(show_shared_ ? kVirtualRoot : kRoot, buf, len);
}

_FS_FILE_V2 OneDriveBiz::VirtualFolder(const char* id, const char* name) const {
  _FS_FILE_V2 record = microsoft365::MadeUpFolder(id, name, created_);
  record.attr |= kAttrVirtual | kAttrTakesNoFiles;
  if (record.id == kShared) record.attr |= kAttrUnreported;
  return record;
}

AERROR OneDriveBiz::GetFileList(const char* id, IFileList* sink, char** msg) {
  const std::string folder = id ? id : kRoot;
  TS_LOG(DEBUG, kLogProtocol, "%s id = %s", __func__, folder.c_str());
  ShownItems::Listing listing(tracker_.shown(), folder, sink);
  if (folder == kVirtualRoot && show_shared_) {
    for (const _FS_FILE_V2& record : {VirtualFolder(kShared, kSharedName),
                                      microsoft365::MadeUpFolder(kRoot, "My Drive", created_)}) {
      listing.AddFile(&record);
    }
    return AERROR::SUCCESS;
  }
  if (folder == kShared) {
    return ListItems("GetSharedFileList", OwnDriveUrl() + "/sharedWithMe", kShared, listing);
  }
  return OneDriveBase::GetFileList(id, &listing, msg);
}

AERROR OneDriveBiz::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  if (!out) return AERROR::INVALID_PARAMETER;
  const std::string_view item = OrEmpty(id);
  if (item == kVirtualRoot && show_shared_) {
    *out = VirtualFolder(kVirtualRoot, "");
  } else if (item == kShared) {
    *out = VirtualFolder(kShared, kSharedName);
  } else {
    return OneDriveBase::GetFileInfo(id, out, msg);
  }
  return AERROR::SUCCESS;
}

AERROR OneDriveBiz::GetShareableLink(_FS_FILE_V2* record, std::string& link) {
  if (!record) return AERROR::ACCESS_VIOLATION;
  const auto ask = [&](CURLImpl& curl) {
    return SendJson(curl, "POST", GetUrl(record->id.c_str()).value() + "/createLink",
                    JsonOf({{"type", "view"}, {"scope", "anonymous"}}));
  };
  return Query("GetShareableLink", ask, OnJson([&](const JsonObject& permission) {
                 link = permission.GetObject("link/webUrl");
               }));
}

AERROR OneDriveBiz::SetChangesCallback(IFileChanges* sink) {
  if (!sink) return tracker_.Detach();
  std::call_once(feed_started_, [this] {
    if (feed_.Start() != AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogProtocol, "SetChangesCallback: no delta link yet");
    }
  });
  tracker_.Poll(sink);
  return AERROR::SUCCESS;
}

AERROR OneDriveBiz::GetChanges(IFileChanges* sink, char** /*msg*/) {
  if (!sink) return AERROR::FAILED;
  std::call_once(feed_started_, [] {});  // the pass starts it
  return tracker_.RunPass(sink);
}

AERROR OneDriveBiz::ReadChanges(ChangeReport& report) {
  // Changes name the root by its real id, which the host has never heard.
  if (RealRootId().empty()) return AERROR::FAILED;
  return feed_.Read(report, [&](const JsonObject& item) {
    const std::string parent = ShownParentOf(nullptr, item);
    if (item.Find("deleted")) return report.Removed(parent, ShownAs(item.TextAt("id")));
    if (parent.empty()) return;
    if (const auto record = RecordOf(nullptr, item)) report.Added(parent, *record);
  });
}

}  // namespace ONEDRIVEBIZ
