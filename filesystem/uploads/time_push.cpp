// How the times that programs set reach the server.
#include <utility>

#include "common/log.h"
#include "common/protocol_call.h"
#include "common/rfc3339.h"
#include "filesystem/item/open_lookup.h"
#include "filesystem/serverops/server_clock.h"
#include "filesystem/uploads/file_upload.h"
#include "filesystem/uploads/transfer.h"

namespace {

bool SameTimes(const _FS_FILE_V2& a, const _FS_FILE_V2& b) {
  return a.mtime == b.mtime && a.atime == b.atime && a.ctime == b.ctime;
}

void CopyTimes(const _FS_FILE_V2& from, _FS_FILE_V2& to) {
  to.ctime = from.ctime;
  to.atime = from.atime;
  to.mtime = from.mtime;
}

}  // namespace

std::string FileUpload::StatTimeToText(time_t time) const {
  return StatTimesAreLocal() ? TimeToRFC3339(time) : AdjustOffsetForServerTime(time);
}

std::string FileUpload::TimeTextForServer(const std::string& text) const {
  return text.empty() ? text : server().ToServerTime(RFC3339ToLocalTM(text));
}

// Sends the times of `node`. After a success `item` holds what the server has made of them; until
// the record has that too, the new time is expected.
AERROR FileUpload::PushTimes(IProtocol_V2& protocol, const _FS_FILE_V2& node, _FS_FILE_V2& item,
                             const char* consequence) {
  const std::string atime = TimeTextForServer(node.atime);
  const std::string mtime = TimeTextForServer(node.mtime);
  _FS_FILE_V2 answer = item;
  answer.atime = atime;
  answer.mtime = mtime;
  std::string message;
  ExpectNewTime(mtime);  // A look-up may tell of it before the answer comes.
  const AERROR result = CallProtocol(protocol, &message, [&](char** msg) {
    return protocol.SetFileTime(item.id.c_str(), "", atime.c_str(), mtime.c_str(), &answer, msg);
  });
  if (result != AERROR::SUCCESS) {
    TS_LOG_AT(result == AERROR::NOT_SUPPORTED ? LOGLEVEL::DEBUG : LOGLEVEL::WARNING, kLogFileSystem,
              "%s: Change file time failed: %s => %s (%s) - %s", __func__, node.name.c_str(),
              GetAERRORA(result), message.c_str(), consequence);
    // Else only its answer may be lost.
    if (result == AERROR::NOT_SUPPORTED || OpenLookup::IsRefusal(result)) ForgetExpectedTime();
    return result;
  }
  TS_LOG(DEBUG, kLogFileSystem, "%s: Change file time success: %s", __func__, node.name.c_str());
  CopyTimes(answer, item);
  if (!answer.id.empty()) item.id = answer.id;
  if (!answer.ctx.empty()) item.ctx = answer.ctx;
  return result;
}

// Gives the uploaded item the node's times, and the node the item. True when the node has been
// renamed or moved since the upload began.
bool FileUpload::MergeUploadedItem(const Transfer& transfer, IProtocol_V2& protocol,
                                   _FS_FILE_V2& item) {
  const _FS_FILE_V2 sent = SnapshotData();
  ForgetExpectedTime();  // Whatever a move has done to the old version's.
  const bool server_keeps_times = server().keeps_own_times;
  // Some of these keep the time that a file brings along, which tells nothing of their clock.
  if (server_keeps_times && !item.mtime.empty() && item.mtime != transfer.item.mtime) {
    const std::string given = server().ToLocalTime(item.mtime);
    NoteServerTime(protocol, RFC3339ToStatTime(given, StatTimesAreLocal()));
  }
  // A small file is often stamped by the server in the very second in which it was written here.
  const bool stamped_alike =
      !IsTimeChanged() &&
      RFC3339ToLocalTM(server().ToLocalTime(item.mtime)) == RFC3339ToLocalTM(sent.mtime);
  // The content has landed whatever becomes of this, and a failure is logged.
  const auto push = [&] {
    return PushTimes(protocol, sent, item, "the node takes the upload response's time");
  };
  const bool pushed =
      !server_keeps_times && !stamped_alike && transfer.Ask(push) == AERROR::SUCCESS;

  return EditData([&](_FS_FILE_EXT& data) {
    if (IsUnlinked()) return false;  // Nothing may reach the uploaded object through this node.
    const _FS_FILE_V2 current = data;
    const bool left_its_name =
        UpdateAfterUpload(&item, transfer.snapshot.name, transfer.snapshot.parent);
    // By that the late move finds it.
    if (left_its_name && !server().ids_are_paths && !HasServerId() && HasDeferredMove())
      SetServerId(item.id);
    if (pushed) ForgetExpectedTime();
    data.attr &= ~kAttrOfflineOnly;
    data.size = current.size;  // That of the cached content, whatever the server has made of it.
    const bool changed_again = !SameTimes(current, sent);
    if (server_keeps_times || changed_again) CopyTimes(current, data);
    if (!changed_again) SetTimeUnchanged();
    return left_its_name;
  });
}

// Whoever ends one of these conditions calls this again.
void FileUpload::QueueTimeSync(const char* from) {
  if (!IsTimeChanged() || IsFolder() || IsOfflineOnly() || IsModified() || HasProgramWriter() ||
      GetState() == FILE_STATE::DELETE_PENDING || !HasServerId()) {
    return;
  }
  Append(std::make_shared<_ASYNCJOB>(_ASYNCJOB::kSetFileTime), from);
}

// What the server has, if nobody has saved the file there: noted before a time is set, as programs
// go on writing beside that. Nothing of a large file, which isn't worth a download; null when it
// can't be read.
std::optional<SentContent> FileUpload::NoteCachedContent(long long size) {
  constexpr long long kSmall = 4 << 20;
  SentContent content(size);
  const std::shared_ptr<ICacheObj> object = GetCacheObject();
  const bool is_empty = !object || object->GetCachedBytes() == 0;  // Also when it is to come anew.
  if (is_empty || size == 0 || size > kSmall) return content;
  // What is missing would pass for a difference.
  const auto give_up = [this] { return IsDriveGoingAway(); };
  if (object->FillUpTo(size, this, give_up) != AERROR::SUCCESS) return {};
  std::string text(size, '\0');
  _READDATA read = {.buffer = text.data(), .length = size, .file_size = size};
  if (object->Read(&read) != AERROR::SUCCESS || read.done != size) return {};
  content.Note(0, text);
  return content;
}

// The times are those of the version that is known here. Another of equal size would pass for it,
// so the server is asked first, unless it has told of the file since they were set; and what
// somebody has saved in between shows by its content.
void FileUpload::RunSetFileTimeJob() {
  const std::shared_ptr<IProtocol_V2> protocol = GetProtocol();
  if (!protocol || IsUnlinked() || GetState() == FILE_STATE::DELETE_PENDING) return;
  const auto is_due = [this] {
    return IsTimeChanged() && !IsModified() && !HasProgramWriter() && HasServerId();
  };
  if (!is_due()) return;

  const _FS_FILE_EXT known = SnapshotData();
  const _FS_FILE_V2& sent = known;
  _FS_FILE_V2 item = sent;
  item.id = BuildServerId();
  item.ctime.clear();
  PathOpTicket ticket(PathOpChain::Instance().QueueUpload(GetMountPoint(), item.id));
  const bool is_confirmed = LastUpdateTime() >= TimeChangedAt();
  const std::optional<SentContent> content =
      is_confirmed ? SentContent(0) : NoteCachedContent(item.size);
  if (!is_due()) return;  // A part of it may be what a program has just written.
  const auto compare = [&] {
    if (!content) return Whose::kUnknown;
    if (content->length() == 0) return Whose::kOurs;
    bool is_whole = false;
    const Whose whose = content->Compare(*protocol, item.id, item.size, NewHandle(), &is_whole);
    return whose == Whose::kOurs && !is_whole ? Whose::kOthers : whose;
  };
  const auto push = [&] {
    if (!ticket.Wait(UploadDrainBudgetMs(), [this] { return IsDriveGoingAway(); })) return false;
    std::string message;
    FoundCopy found;
    AERROR result = is_confirmed || !WasContentSeen()
                        ? AERROR::SUCCESS
                        : CheckServerVersion(item.id, NewHandle(), &found, &message);
    if (result == AERROR::SUCCESS)
      result = PushTimes(*protocol, sent, item, "the server keeps its modification time");
    if (result == AERROR::SUCCESS) result = ResultFor(compare());
    if (result == AERROR::ALREADY_EXISTS) {
      ForgetExpectedTime();
      DistrustRecord();
    }
    return result == AERROR::SUCCESS;
  };
  const bool pushed = push();

  EditData([&](KnownVersion& data) {
    const bool changed_again = !SameTimes(data, sent);  // Then another job is queued.
    const bool is_same_version =
        data.server_size == known.server_size && data.server_mtime == known.server_mtime;
    if (pushed && is_same_version) data.TakeTimes(item, changed_again || IsModified());
    if (pushed) ForgetExpectedTime();
    if (!changed_again) SetTimeUnchanged();
  });
}
