#include <algorithm>
#include <utility>

#include "common/folder_link.h"
#include "common/log.h"
#include "common/path.h"
#include "connectors/ftp/ftp.h"
#include "connectors/ftp/listing_formats.h"
#include "connectors/ftpcore/line_scanner.h"

namespace _FTP {
namespace {

constexpr long kTemporarilyUnavailable = 450;

// Not by our own failure or a passing one, but by the server's word.
bool Refused(const Reply& reply) {
  return reply.status >= kFirstFinalRefusal &&
         (reply.code == CURLE_REMOTE_ACCESS_DENIED || reply.code == CURLE_FTP_COULDNT_RETR_FILE);
}

// Of a folder that is there. What is refused for good needs no waiting for the server.
AERROR ListingFailure(const Reply& listed) {
  if (listed.code == Reply::kIncomplete) return AERROR::FILE_READ_FAILED;
  return Failure(listed, Refused(listed) ? AERROR::ACCESS_DENIED : AERROR::FAILED);
}

}  // namespace

AERROR FTP::GetFileList(const char* id, IFileList* sink, char** msg) {
  ClearMessage(msg);
  if (!id || !sink) return AERROR::ACCESS_VIOLATION;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);
  if (!CanSend(id)) return AERROR::INVALID_NAME;
  std::vector<ListedItem> items;
  if (const Reply listed = read_dir(id, items); !listed.ok()) {
    // The host still shows what it alone has of a folder that is gone.
    _FS_FILE_V2 folder;
    folder.attr = kAttrFolder;
    const bool is_gone =
        Refused(listed) && GetFileInfo(id, &folder, nullptr) == AERROR::FILE_NOT_FOUND;
    return is_gone ? AERROR::FILE_NOT_FOUND : ListingFailure(listed);
  }
  for (const ListedItem& item : items) {
    if (!IsPlainName(item.name)) continue;
    _FS_FILE_V2 record;
    record.id = JoinPath(AbsoluteId(id), item.name);
    if (!Describe(item, record)) return AERROR::TIMEDOUT;
    LogListed(record);
    sink->AddFile(&record);
  }
  return AERROR::SUCCESS;
}

Reply FTP::read_dir(const std::string& id, std::vector<ListedItem>& items) {
  const std::string path = ItemPath(id);
  // Some servers take a bracket in the argument for a wildcard.
  const std::shared_ptr<pool> current = sessions();
  const bool mlsd = current && current->IsSupportMLSD() && id.find('[') == id.npos;
  const Reply listed = mlsd ? ListWith("MLSD", path, items) : ListWithHidden(path, items);
  const auto self = std::ranges::find(items, ".", &ListedItem::name);
  if (self != items.end() && !self->mark.empty()) {
    const std::lock_guard lock(marks_mutex_);
    marks_[AbsoluteId(id)] = self->mark;
  }
  const auto is_inside = [](const ListedItem& item) { return IsPlainName(item.name); };
  if (!listed.ok() || std::ranges::any_of(items, is_inside)) return listed;

  // Servers also show a folder as empty that they may not enter, or may not open.
  if (mlsd) {
    const Reply entered = Run({.path = JoinPath(path, "")});
    return entered.ok() ? listed : entered;
  }
  if (self != items.end() || !ShowsFoldersThemselves()) return listed;
  TS_LOG(ERROR, kLogProtocol, "the server does not open the folder [%s]: %s", id.c_str(),
         listed.words.c_str());
  return {.code = CURLE_FTP_COULDNT_RETR_FILE, .status = 550, .words = "550 Permission denied"};
}

bool FTP::ShowsFoldersThemselves() {
  constexpr char kTopFolder[] = "//";  // It is open to nearly everybody.
  std::vector<ListedItem> items;
  if (!shows_folders_themselves_.load()) ListWithHidden(kTopFolder, items);
  return shows_folders_themselves_.load().value_or(false);
}

// Without the option most servers leave out hidden names. Others refuse it, or take it for the name
// of a file and list nothing else.
Reply FTP::ListWithHidden(const std::string& path, std::vector<ListedItem>& items) {
  if (list_all_ == ListAll::kRefused) return ListWith("LIST", path, items);
  Reply all = ListWith("LIST -a", path, items);
  if (items.size() == 1 && items.front().name == "-a") {
    items.clear();
    all = ListWith("LIST -al", path, items);
  }
  if (std::ranges::any_of(items, [](const ListedItem& item) { return item.name != "-a"; })) {
    list_all_ = ListAll::kWorks;
    const bool shows_itself = std::ranges::count(items, ".", &ListedItem::name) > 0;
    if (all.ok())
      shows_folders_themselves_ = shows_itself && shows_folders_themselves_.load().value_or(true);
  }
  const bool option_refused =
      all.code == Reply::kIncomplete || (all.code == CURLE_FTP_COULDNT_RETR_FILE && Refused(all));
  if (list_all_ == ListAll::kWorks || (!all.ok() && !option_refused)) return all;
  items.clear();
  const Reply plain = ListWith("LIST", path, items);
  if (plain.ok() && (option_refused || items.size() > 1)) {
    list_all_ = ListAll::kRefused;
    shows_folders_themselves_ = false;
  }
  return plain;
}

Reply FTP::ListWith(const std::string& command, const std::string& path,
                    std::vector<ListedItem>& items) {
  std::string text;
  Request request{.list_command = command, .receive = [&](std::string_view bytes) {
                    text += bytes;
                    return text.size() <= kMostCollectedBytes;
                  }};
  const bool mlsd = command == "MLSD";
  if (!mlsd) {
    request.path = JoinPath(path, "");
  } else if (path != "/") {
    request.list_command += " " + path.substr(1);
  }
  Reply reply = Run("read_dir", path, request);
  // To libcurl this answer means "empty", which is true only of LIST.
  if (mlsd && reply.status == kTemporarilyUnavailable) reply.code = CURLE_FTP_COULDNT_RETR_FILE;
  // Pure-FTPd's words. Other servers repeat the folder's name here, which may hold anything.
  if (reply.ok() && reply.words.starts_with("226 Output truncated")) {
    TS_LOG(ERROR, kLogProtocol, "the server lists only a part of the folder [%s]: %s", path.c_str(),
           reply.words.c_str());
    reply.code = CURLE_WRITE_ERROR;
  }
  if (!reply.ok()) return reply;

  LogListing(path, text);
  if (!mlsd && IsVxWorksHeader(text.substr(0, text.find_first_of("\r\n")))) vxworks_listing_ = true;
  const time_t now = time(nullptr);
  std::vector<std::string_view> unread;
  for (LineScanner lines(text); !lines.rest().empty();) {
    std::string_view line = lines.Field('\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    std::optional<ListedItem> item = mlsd               ? ParseMlsdLine(line)
                                     : vxworks_listing_ ? ParseVxWorksLine(line)
                                                        : ParseListingLine(line, now);
    if (item) {
      items.push_back(std::move(*item));
    } else if (!mlsd) {
      unread.push_back(line);
    }
  }
  for (const std::string_view line : unread) {
    if (!IsUnreadItem(line, !items.empty())) continue;
    TS_LOG(ERROR, kLogProtocol, "the listing of the folder [%s] has an unknown format: %.*s",
           path.c_str(), static_cast<int>(line.size()), line.data());
    reply.code = Reply::kIncomplete;
    break;
  }
  return reply;
}

bool FTP::Describe(const ListedItem& item, _FS_FILE_V2& record) {
  record.name = NameForHost(item.name);
  record.attr = item.kind == ListedItem::Kind::kFile ? kAttrFile : kAttrFolder;
  record.size = item.size;
  if (item.precision != ListedItem::Precision::kNone) {
    SetTimes(record, TrueTime(item, tz_offset_ - manual_offset_, time(nullptr)));
  }
  if (IsOnItsPath(item, record.id)) {
    MarkAsLink(record);
    record.attr = kAttrFile;
    record.size = 0;
    return true;
  }
  return item.kind != ListedItem::Kind::kLink || ResolveLink(item, record);
}

bool FTP::IsOnItsPath(const ListedItem& item, const std::string& id) {
  if (item.kind == ListedItem::Kind::kFile || item.mark.empty()) return false;
  std::string passed = id;
  bool found = false;
  while (!found && !IsRootId(passed)) {
    passed = ParentPath(passed);
    const std::lock_guard lock(marks_mutex_);
    const auto known = marks_.find(passed);
    found = known != marks_.end() && known->second == item.mark;
  }
  // A server that calls several folders the same must not have them hidden.
  std::vector<ListedItem> there, here;
  return found && read_dir(passed, there).ok() && read_dir(id, here).ok() && there == here;
}

// Only a file has a size, and only a folder can be entered.
bool FTP::ResolveLink(const ListedItem& link, _FS_FILE_V2& record) {
  const Reply sized = Run({.path = ItemPath(record.id), .want_time = true});
  if (!sized.ok() && sized.code != CURLE_REMOTE_FILE_NOT_FOUND && !Refused(sized)) return false;
  const AERROR entered =
      sized.ok() && sized.size ? AERROR::FILE_NOT_FOUND : ProbeAsFolder(record.id);
  const auto list = [this](const std::string& id, std::vector<ListedItem>& items) {
    return read_dir(id, items).ok();
  };
  bool folder = entered == AERROR::SUCCESS && !LeadsBack(link, record.id, list);
  if (folder && !link.mark.empty() && !links_have_their_targets_marks_) {
    ListedItem target = link;
    if (!FindTargetsMark(record.id, target.mark)) return false;
    folder = !IsOnItsPath(target, record.id);
  }
  record.attr = folder ? kAttrFolder : kAttrFile;
  MarkAsLink(record);
  record.size = sized.size.value_or(0);
  if (sized.time) SetTimes(record, *sized.time + manual_offset_);
  return entered == AERROR::SUCCESS || entered == AERROR::FILE_NOT_FOUND;
}

// Only the folder's own listing has it where each link has a mark of its own. That may be long, and
// is read once.
bool FTP::FindTargetsMark(const std::string& id, std::string& mark) {
  std::unique_lock lock(marks_mutex_);
  if (!marks_.contains(id)) {
    lock.unlock();
    std::vector<ListedItem> items;
    if (read_dir(id, items).IsUnanswered()) return false;
    lock.lock();
  }
  const std::string links_mark = std::exchange(mark, marks_[id]);
  if (links_mark == mark) links_have_their_targets_marks_ = true;
  return true;
}

bool FTP::IsLink(const std::string& id) {
  std::vector<ListedItem> siblings;
  return read_dir(ParentPath(id), siblings).ok() &&
         std::ranges::any_of(siblings, [name = get_file_name(id)](const ListedItem& item) {
           return item.name == name && item.kind == ListedItem::Kind::kLink;
         });
}

AERROR FTP::ProbeAsFolder(const std::string& id) {
  const Reply entered = Run({.path = JoinPath(ItemPath(id), "")});
  if (entered.ok()) return AERROR::SUCCESS;
  return Refused(entered) ? AERROR::FILE_NOT_FOUND : Failure(entered, AERROR::FAILED);
}

AERROR FTP::GetFileInfo(const char* id, _FS_FILE_V2* record, char** msg) {
  ClearMessage(msg);
  if (!id || !record) return AERROR::ACCESS_VIOLATION;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s] dir: [%d]", __func__, id, record->attr & kAttrFolder);
  if (!CanSend(id)) return AERROR::INVALID_NAME;
  std::string item = AbsoluteId(id);
  record->id = item;
  if (IsRootId(item)) {  // it stands in no listing
    if (record->attr == 0) record->attr = kAttrFolder;
    return AERROR::SUCCESS;
  }
  while (item.ends_with('/')) item.pop_back();

  if (record->attr & kAttrFolder) return GetFileInfoUsingGetFileList(item, *record);
  const AERROR result = ftp_get_info(item, *record);
  // A folder has no size, which the server says in the same words as of a missing file.
  const bool may_be_folder = result == AERROR::FILE_NOT_FOUND && record->attr == 0;
  return may_be_folder ? GetFileInfoUsingGetFileList(item, *record) : result;
}

AERROR FTP::GetFileInfoUsingGetFileList(const std::string& id, _FS_FILE_V2& record) {
  const std::string parent = ParentPath(id), name = get_file_name(id);
  std::vector<ListedItem> items;
  if (const Reply listed = read_dir(parent, items); !listed.ok()) {
    // The parent is gone or only closed to us: its own parent knows which.
    _FS_FILE_V2 ignored;
    const bool gone = Refused(listed) && !IsRootId(parent) &&
                      GetFileInfoUsingGetFileList(parent, ignored) == AERROR::FILE_NOT_FOUND;
    return gone ? AERROR::FILE_NOT_FOUND : ListingFailure(listed);
  }
  if (const auto found = std::ranges::find(items, name, &ListedItem::name); found != items.end()) {
    return Describe(*found, record) ? AERROR::SUCCESS : AERROR::TIMEDOUT;
  }
  if (!name.starts_with('.')) return AERROR::FILE_NOT_FOUND;

  // Many servers leave hidden names out of their listings.
  const AERROR entered = ProbeAsFolder(id);
  if (entered == AERROR::SUCCESS) record.attr = kAttrFolder;
  return entered;
}

AERROR FTP::ftp_get_info(const std::string& id, _FS_FILE_V2& record) {
  const Reply reply = Run(__func__, id, {.path = ItemPath(id), .want_time = true});
  if (reply.code == CURLE_REMOTE_FILE_NOT_FOUND) return AERROR::FILE_NOT_FOUND;
  if (!reply.ok()) return Failure(reply, AERROR::FAILED);
  // Not every server has a command for these. One that has neither says so of a missing file, too.
  if (!reply.size && !reply.time) return FindListed(id, record);
  if (reply.size) record.size = *reply.size;
  if (reply.time) SetTimes(record, *reply.time + manual_offset_);  // as in listings
  if (reply.size && record.attr == 0) record.attr = kAttrFile;
  return reply.time ? AERROR::SUCCESS : TakeListedTime(id, record);
}

AERROR FTP::FindListed(const std::string& id, _FS_FILE_V2& record) {
  record.ctime = record.atime = record.mtime = "";  // As below.
  const AERROR listed = GetFileInfoUsingGetFileList(id, record);
  const bool may_be_hidden = get_file_name(id).starts_with('.');
  return listed == AERROR::FILE_NOT_FOUND && may_be_hidden ? MeasureHidden(id, record) : listed;
}

// Many servers leave hidden files out of their listings, but let them be read.
AERROR FTP::MeasureHidden(const std::string& id, _FS_FILE_V2& record) {
  long long size = 0;
  const auto count = [&](std::string_view bytes) {
    size += std::ssize(bytes);
    return true;
  };
  const Reply read = Run({.path = ItemPath(id), .receive = count});
  const bool is_missing = read.code == CURLE_REMOTE_FILE_NOT_FOUND && !SaysNoRight(read);
  if (!read.ok()) return is_missing ? AERROR::FILE_NOT_FOUND : Failure(read, AERROR::FAILED);
  record.attr = kAttrFile;
  record.size = size;
  return AERROR::SUCCESS;
}

// The caller's own would pass for the server's word that nobody has saved the file since.
AERROR FTP::TakeListedTime(const std::string& id, _FS_FILE_V2& record) {
  std::vector<ListedItem> items;
  if (const Reply listed = read_dir(ParentPath(id), items); !listed.ok() && !Refused(listed))
    return Failure(listed, AERROR::FAILED);
  record.ctime = record.atime = record.mtime = "";
  const auto found = std::ranges::find(items, get_file_name(id), &ListedItem::name);
  return found == items.end() || Describe(*found, record) ? AERROR::SUCCESS : AERROR::TIMEDOUT;
}

}  // namespace _FTP
