#include <algorithm>

#include "common/log.h"
#include "common/path.h"
#include "connectors/ftp/ftp.h"
#include "connectors/ftp/listing_formats.h"
#include "connectors/ftpcore/line_scanner.h"

namespace _FTP {
namespace {

constexpr long kTemporarilyUnavailable = 450;
constexpr long kFirstPermanentRefusal = 500;

// Not by our own failure or a passing one, but by the server's word.
bool Refused(const Reply& reply) {
  return reply.status >= kFirstPermanentRefusal &&
         (reply.code == CURLE_REMOTE_ACCESS_DENIED || reply.code == CURLE_FTP_COULDNT_RETR_FILE);
}

AERROR LookupFailure(const Reply& reply) {
  return reply.code == CURLE_OPERATION_TIMEDOUT ? AERROR::TIMEDOUT : AERROR::FAILED;
}

}  // namespace

AERROR FTP::GetFileList(const char* id, IFileList* sink, char** msg) {
  ClearMessage(msg);
  if (!id || !sink) return AERROR::ACCESS_VIOLATION;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);
  if (!CanSend(id)) return AERROR::INVALID_NAME;
  std::vector<ListedItem> items;
  if (!read_dir(id, items).ok()) return AERROR::FAILED;
  for (const ListedItem& item : items) {
    _FS_FILE_V2 record;
    record.id = JoinPath(AbsoluteId(id), item.name);
    Describe(item, record);
    LogListed(record);
    sink->AddFile(&record);
  }
  return AERROR::SUCCESS;
}

Reply FTP::read_dir(const std::string& id, std::vector<ListedItem>& items) {
  std::string text;
  Request request{.receive = [&](std::string_view bytes) {
    text += bytes;
    return true;
  }};
  // Some servers take a bracket in the argument for a wildcard.
  const std::shared_ptr<pool> current = sessions();
  const bool mlsd = current && current->IsSupportMLSD() && id.find('[') == id.npos;
  if (const std::string path = CommandPath(id); mlsd) {
    request.list_command = path.empty() ? "MLSD" : "MLSD " + path;
  } else {
    request.path = JoinPath(ItemPath(id), "");
  }
  Reply reply = Run(__func__, id, request);
  // To libcurl this answer means "empty", which is true only of LIST.
  if (mlsd && reply.status == kTemporarilyUnavailable) reply.code = CURLE_FTP_COULDNT_RETR_FILE;
  if (!reply.ok()) return reply;

  LogListing(id, text);
  if (!mlsd && IsVxWorksHeader(text.substr(0, text.find_first_of("\r\n")))) vxworks_listing_ = true;
  const time_t now = time(nullptr);
  for (LineScanner lines(text); !lines.rest().empty();) {
    std::string_view line = lines.Field('\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    std::optional<ListedItem> item = mlsd               ? ParseMlsdLine(line)
                                     : vxworks_listing_ ? ParseVxWorksLine(line)
                                                        : ParseListingLine(line, now);
    if (item && IsPlainName(item->name)) items.push_back(std::move(*item));
  }
  return reply;
}

void FTP::Describe(const ListedItem& item, _FS_FILE_V2& record) const {
  record.name = NameForHost(item.name);
  // What a link leads to is not told; it may be possible to enter it.
  record.attr = item.kind == ListedItem::Kind::kFile ? kAttrFile : kAttrFolder;
  record.size = item.size;
  if (item.precision != ListedItem::Precision::kNone) {
    SetTimes(record, item.time - tz_offset_ + manual_offset_);
  }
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
    return gone ? AERROR::FILE_NOT_FOUND : LookupFailure(listed);
  }
  if (const auto found = std::ranges::find(items, name, &ListedItem::name); found != items.end()) {
    Describe(*found, record);
    return AERROR::SUCCESS;
  }
  if (!name.starts_with('.')) return AERROR::FILE_NOT_FOUND;

  // Many servers leave hidden names out of their listings.
  const Reply entered = Run({.path = ItemPath(id) + "/"});
  if (entered.ok()) record.attr = kAttrFolder;
  if (entered.ok()) return AERROR::SUCCESS;
  return Refused(entered) ? AERROR::FILE_NOT_FOUND : LookupFailure(entered);
}

AERROR FTP::ftp_get_info(const std::string& id, _FS_FILE_V2& record) {
  const Reply reply = Run(__func__, id, {.path = ItemPath(id), .want_time = true});
  if (reply.code == CURLE_REMOTE_FILE_NOT_FOUND) return AERROR::FILE_NOT_FOUND;
  if (!reply.ok()) return LookupFailure(reply);
  // Not every server has a command for these.
  if (reply.size) record.size = *reply.size;
  if (reply.time) SetTimes(record, *reply.time);
  if (reply.size && record.attr == 0) record.attr = kAttrFile;
  return AERROR::SUCCESS;
}

}  // namespace _FTP
