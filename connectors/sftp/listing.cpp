#include <algorithm>
#include <utility>

#include "common/folder_link.h"
#include "common/log.h"
#include "common/path.h"
#include "connectors/common/true_sizes.h"
#include "connectors/sftp/sftp.h"

namespace _SFTP {

using namespace _FTP;

namespace {

// Whether the server has found the item, even if it won't show it.
bool Exists(const Reply& probe) { return probe.ok() || probe.code == CURLE_REMOTE_ACCESS_DENIED; }

const char* LinkKind(const std::optional<Reply>& opened) {
  if (!opened) return "dir";
  if (Exists(*opened)) return "file";
  return opened->code == CURLE_REMOTE_FILE_NOT_FOUND ? "broken" : "unknown";
}

}  // namespace

AERROR SFTP::GetFileList(const char* id, IFileList* sink, char** msg) {
  ClearMessage(msg);
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);
  std::vector<ListedItem> items;
  if (const Reply listed = read_dir(id, items); !listed.ok()) {
    // The host still shows what it alone has of a folder that is gone.
    const bool is_gone = listed.code == CURLE_REMOTE_FILE_NOT_FOUND;
    return Failure(listed, is_gone ? AERROR::FILE_NOT_FOUND : AERROR::FAILED);
  }

  const std::string folder = AbsoluteId(id);
  clock_.Study(items, [&](const ListedItem& item) {
    const std::string path = item.name == "." ? folder : JoinPath(folder, item.name);
    return AskTime(item.kind == ListedItem::Kind::kFolder ? FolderPath(path) : ItemPath(path));
  });
  const time_t now = time(nullptr);
  for (const ListedItem& item : items) {
    if (!IsPlainName(item.name)) continue;
    _FS_FILE_V2 record;
    record.id = JoinPath(folder, item.name);
    record.name = item.name;
    if (!item.is_read) {
      if (!LookUpUnread(record)) return AERROR::TIMEDOUT;
      sink->AddFile(&record);
      continue;
    }
    record.attr = item.kind == ListedItem::Kind::kFolder ? kAttrFolder : kAttrFile;
    record.size = item.size;
    SetTimes(record, TrueTime(item, clock_.OffsetAt(item.time), now));
    if (item.kind == ListedItem::Kind::kLink && !resolve_link(item, record))
      return AERROR::TIMEDOUT;
    LogListed(record);
    sink->AddFile(&record);
  }
  return AERROR::SUCCESS;
}

Reply SFTP::read_dir(const std::string& id, std::vector<ListedItem>& items) {
  const time_t now = time(nullptr);
  size_t received = 0;
  bool all_read = true;
  // Entry by entry as they come, not line by line: a name may hold a line break.
  const auto add = [&](std::string_view entry) {
    received += entry.size();
    if (entry.ends_with('\n')) entry.remove_suffix(1);
    LogListing(id, entry);
    auto item = ParseListingLine(entry, now);
    all_read &= item.has_value();
    if (item) items.push_back(std::move(*item));
    return received <= kMostCollectedBytes;
  };
  Reply reply = Run(__func__, id, {.path = FolderPath(id), .receive = add});
  return reply.ok() && !all_read ? ReadNames(id, items) : reply;
}

Reply SFTP::ReadNames(const std::string& id, std::vector<ListedItem>& items) {
  std::map<std::string, ListedItem> read;
  for (ListedItem& item : std::exchange(items, {})) read.emplace(item.name, std::move(item));
  bool is_name = false;
  const auto add = [&](std::string_view text) {
    is_name = !is_name;
    if (!is_name) return true;
    const auto found = read.find(std::string(text));
    items.push_back(found != read.end() ? found->second
                                        : ListedItem{.name = std::string(text), .is_read = false});
    return true;
  };
  return Run(__func__, id, {.path = FolderPath(id), .names_only = true, .receive = add});
}

bool SFTP::LookUpUnread(_FS_FILE_V2& record) {
  const Reply listed =
      Run({.path = FolderPath(record.id), .want_time = true, .receive = [](std::string_view) {
             return true;
           }});
  record.attr = Exists(listed) ? kAttrFolder : kAttrFile;
  if (listed.time) SetTimes(record, *listed.time);
  if (listed.IsUnanswered()) return false;
  if (Exists(listed)) return true;
  // What is refused is no empty file, which a move would take for copied.
  record.size = kUnreadableSize;
  return GetFileInfo(record.id.c_str(), &record, nullptr) != AERROR::TIMEDOUT;
}

bool SFTP::resolve_link(const ListedItem& link, _FS_FILE_V2& record) {
  MarkAsLink(record);
  const Reply listed = ProbeAsFolder(record.id);
  std::optional<Reply> opened;
  const auto list = [this](const std::string& id, std::vector<ListedItem>& items) {
    return read_dir(id, items).ok();
  };
  if (Exists(listed) && LeadsBack(link, record.id, list)) {
    record.size = 0;
    const std::lock_guard lock(links_back_mutex_);
    links_back_.insert(record.id);
  } else if (Exists(listed)) {
    record.attr = kAttrFolder;
  } else {
    // The listing's time is the link's own, which no save moves.
    opened = Run({.path = ItemPath(record.id), .want_time = true});
    if (opened->time) SetTimes(record, *opened->time);
    // None is told of an empty file, nor when the connection has broken since the time was told.
    if (opened->ok() && !opened->size) opened = ProbeAsFile(record.id);
    record.size = opened->size.value_or(0);
  }
  TS_LOG(DEBUG, kLogProtocol, "SFTP-LINK id=[%s] list=%d open=%d kind=%s size=%lld (tessara3#1353)",
         record.id.c_str(), listed.code, opened ? opened->code : -1, LinkKind(opened), record.size);
  return !opened || !(listed.IsUnanswered() || opened->IsUnanswered());
}

bool SFTP::IsLinkBack(const std::string& id) {
  {
    const std::lock_guard lock(links_back_mutex_);
    if (!links_back_.contains(id)) return false;
  }
  return ProbeAsFolder(id).ok();  // A file may have taken its place.
}

std::optional<ListedItem> SFTP::FindListed(const std::string& id) {
  std::vector<ListedItem> siblings;
  if (!read_dir(ParentPath(id), siblings).ok()) return std::nullopt;
  const auto found = std::ranges::find(siblings, get_file_name(id), &ListedItem::name);
  return found == siblings.end() ? std::nullopt : std::optional(*found);
}

AERROR SFTP::GetFileInfo(const char* id, _FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!id || !record) return AERROR::INVALID_PARAMETER;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);
  std::string item = AbsoluteId(id);
  record->id = item;
  const auto found_as = [&](unsigned kind) {
    if (record->attr == 0) record->attr = kind;
    return AERROR::SUCCESS;
  };
  if (IsRootId(item)) return found_as(kAttrFolder);
  while (item.ends_with('/')) item.pop_back();

  // OpenSSH opens a folder like a file, and calls a file missing when it is to be listed. So only
  // a listing tells the kind, and only opening tells that nothing is there.
  const bool kind_known = record->attr != 0;
  Reply probe;
  if (!kind_known) {
    probe = ProbeAsFolder(item);
    if (Exists(probe)) return found_as(kAttrFolder);
    if (probe.IsUnanswered()) return Failure(probe, AERROR::TIMEDOUT);
  }
  // The time costs a round trip, and only a file's tells versions apart.
  probe = Run({.path = ItemPath(item), .want_time = !(record->attr & kAttrFolder)});
  // No size is told of an empty file, nor when the connection has broken since the time was told.
  if (probe.ok() && !probe.size && probe.time && record->attr & kAttrFile) {
    Reply again = Run({.path = ItemPath(item)});
    if (again.ok()) {
      probe.size = again.size.value_or(0);
    } else {
      probe = std::move(again);
    }
  }
  // OpenSSH opens it like a file, and tells the folder's size.
  if (probe.ok() && record->attr & kAttrFile && IsLinkBack(item)) probe.size = 0;
  // Without it an append would start from the size in an old listing, and cut the file there.
  if (probe.ok() && probe.size && record->attr & kAttrFile) record->size = *probe.size;
  if (Exists(probe) && probe.time) SetTimes(*record, *probe.time);
  if (Exists(probe)) return found_as(kAttrFile);
  // Other servers refuse to open a folder.
  if (kind_known && probe.code != CURLE_REMOTE_FILE_NOT_FOUND && !probe.IsUnanswered()) {
    probe = ProbeAsFolder(item);
    if (probe.ok()) record->attr = kAttrFolder;
    if (Exists(probe)) return AERROR::SUCCESS;
    // The failure to open may have had any cause, and a file can't be listed.
    if (!(record->attr & kAttrFolder) && !probe.IsUnanswered()) return AERROR::FAILED;
  }
  if (probe.code == CURLE_REMOTE_FILE_NOT_FOUND) return AERROR::FILE_NOT_FOUND;
  return Failure(probe, AERROR::FAILED);
}

// The time is read before a file is opened, so it is good even when that fails.
std::optional<time_t> SFTP::AskTime(const std::string& path) {
  return Run({.path = path, .want_time = true}).time;
}

Reply SFTP::ProbeAsFile(const std::string& id) { return Run({.path = ItemPath(id)}); }

Reply SFTP::ProbeAsFolder(const std::string& id) {
  return Run({.path = FolderPath(id), .receive = [](std::string_view) { return true; }});
}

}  // namespace _SFTP
