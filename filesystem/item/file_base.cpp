#include "filesystem/item/file_base.h"

#include <utility>

#include "common/log.h"
#include "common/rfc3339.h"
#include "common/text_result.h"
#include "filesystem/serverops/server_clock.h"

namespace {

// The attribute bits that a fresh record does not carry: read-only, hidden, offline-only and
// others.
constexpr unsigned kLocallyKeptAttributes = 0x35c;

struct ContentChangeHook {
  std::mutex lock;
  RemoteContentChangeHook function = nullptr;
  void* context = nullptr;
} g_content_change;

void CallContentChangeHook(IFileSystemInternal* file_system, const std::string& path) {
  std::unique_lock lock(g_content_change.lock);
  const RemoteContentChangeHook function = g_content_change.function;
  void* const context = g_content_change.context;
  lock.unlock();
  if (function) function(context, file_system, "/" + path);
}

_FS_FILE_V2 RootItem(IProtocol_V2& connector, bool wall_clock) {
  _FS_FILE_V2 root;
  root.attr = kAttrFolder | kAttrRoot;
  const time_t now = time(nullptr);
  root.ctime = root.atime = root.mtime =
      wall_clock ? AdjustOffsetForServerTime(now) : TimeToRFC3339(now);
  const AERROR result = ReceiveText(
      [&](char* buffer, int* length) { return connector.GetRootID(buffer, length); }, &root.id);
  if (result == AERROR::INSUFFICIENT_BUFFER) throw result;
  return root;
}

}  // namespace

// What a merge leaves to do once the update lock is released.
struct FileBase::Merge {
  bool changed = false;
  bool other_version = false;  // Else only a time has changed that says nothing of the content.
  bool renamed = false;
  bool remote_content = false;
  std::string diff;
};

void SetRemoteContentChangeHook(RemoteContentChangeHook hook, void* context) {
  std::lock_guard lock(g_content_change.lock);
  g_content_change.function = hook;
  g_content_change.context = context;
}

FileBase::FileBase(IFileSystemInternal* file_system, IFSConfig* config,
                   const std::shared_ptr<IProtocol_V2>& connector, ServerTraits server,
                   const _FS_FILE_V2* item)
    : FileSystemOperation(file_system, config),
      connector_(connector),
      server_(server),
      is_folder_(!item || (item->attr & kAttrFolder)) {
  if (!connector) throw AERROR::ACCESS_VIOLATION;
  const _FS_FILE_V2 reported = item ? *item : RootItem(*connector, server.has_wall_clock_times);
  static_cast<_FS_FILE_V2&>(Record()) = reported;
  if (is_folder_) Record().size = 0;
  Record().server_size = Record().size;
  TakeTimesLocked(reported);
  time_is_rounded_ = IsWholeMinute(reported.mtime) && ListsRoundedTimes();
  if (time_is_rounded_) Record().listed_mtime = reported.mtime;
  updated_at_ = changed_at_ = platform::Now();
}

_FS_FILE_EXT FileBase::SnapshotData() const {
  return ReadData([](const _FS_FILE_EXT& data) { return data; });
}

std::string FileBase::SnapshotId() const {
  std::lock_guard lock(update_lock_);
  return std::string(record_.id());
}

std::string FileBase::SnapshotFilename() const {
  std::lock_guard lock(update_lock_);
  return std::string(record_.name());
}

std::string FileBase::SnapshotParentId() const {
  return ReadData([](const _FS_FILE_EXT& data) { return data.parent; });
}

bool FileBase::HasServerId() const {
  std::lock_guard lock(update_lock_);
  return !record_.id().empty();
}

long long FileBase::Size() const {
  std::lock_guard lock(update_lock_);
  return record_.size();
}

unsigned FileBase::Attributes() const {
  std::lock_guard lock(update_lock_);
  return record_.attr();
}

void FileBase::FoldRecord() {
  std::lock_guard lock(update_lock_);
  record_.Fold();
}

void FileBase::SetServerId(const std::string& id) {
  EditData([&](_FS_FILE_EXT& data) {
    if (data.id != id) ServerIdChanged(std::exchange(data.id, id), id);
  });
}

platform::TimePoint FileBase::LastUpdateTime() const {
  std::lock_guard lock(update_lock_);
  return updated_at_;
}

bool FileBase::IsRecordOld() {
  const std::chrono::milliseconds limit(GetConfig().fileinfo_interval);
  std::lock_guard lock(update_lock_);
  return time_is_rounded_ || updated_at_ < platform::Now() - limit;
}

void FileBase::DistrustRecord() {
  std::lock_guard lock(update_lock_);
  updated_at_ = platform::TimePoint::min();
}

bool FileBase::MovesKeepTimes(bool to_other_folder) const {
  if (is_folder_) return server().ids_follow_names;
  if (!server().MovesKeepTimes()) return false;
  const auto protocol = GetProtocol();
  return !to_other_folder || !server().ids_follow_names ||
         (protocol && KeepsTimesAcrossFolders(*protocol));
}

void FileBase::ExpectNewTime(const std::string& time) {
  std::lock_guard lock(update_lock_);
  expected_time_ = std::make_unique<const std::string>(time);
}

void FileBase::ForgetExpectedTime() {
  std::lock_guard lock(update_lock_);
  expected_time_.reset();
}

bool FileBase::IsNewTimeExpected() const {
  std::lock_guard lock(update_lock_);
  return expected_time_ != nullptr;
}

platform::TimePoint FileBase::LastOwnChange() const {
  std::lock_guard lock(update_lock_);
  return own_change_at_;
}

void FileBase::NoteOwnChange() {
  std::lock_guard lock(update_lock_);
  own_change_at_ = platform::Now();
}

bool FileBase::ChangedSince(platform::TimePoint time) const {
  std::lock_guard lock(update_lock_);
  return changed_at_ >= time;
}

void FileBase::Update(const _FS_FILE_V2* listed, bool force, bool reinitialize) {
  std::unique_lock lock(update_lock_);
  if (!listed || !GetProtocol() || (!force && !CanUpdateData())) return;
  const Merge merge = MergeLocked(*listed);
  lock.unlock();
  FinishMerge(merge, reinitialize);
}

FileVersion FileBase::VersionOf(const _FS_FILE_EXT& data) const {
  return {.size = data.server_size,
          .mtime = data.server_mtime,
          .is_assumed = is_upload_unconfirmed_ && ListsRoundedTimes(),
          .is_rounded = time_is_rounded_};
}

std::vector<FileVersion> FileBase::KnownVersions() const {
  std::lock_guard lock(update_lock_);
  FileVersion last = record_.Read([this](const _FS_FILE_EXT& data) { return VersionOf(data); });
  if (!expected_time_) return {last};
  const FileVersion changed{.size = last.size, .mtime = *expected_time_, .is_assumed = true};
  if (expected_time_->empty()) return {changed};
  return {std::move(last), changed};
}

void FileBase::UpdateUnlessChangedSince(const _FS_FILE_V2& listed, platform::TimePoint asked) {
  std::unique_lock lock(update_lock_);
  if (ChangedSince(asked) || !GetProtocol() || !CanUpdateData()) return;
  const Merge merge = MergeLocked(listed);
  lock.unlock();
  FinishMerge(merge, false);
}

// A rounded time never shows that the file is unchanged, so it puts no look-up off.
void FileBase::UpdateFromListing(const _FS_FILE_V2& listed, platform::TimePoint asked) {
  if (!IsWholeMinute(listed.mtime) || !ListsRoundedTimes()) {
    return UpdateUnlessChangedSince(listed, asked);
  }
  std::unique_lock lock(update_lock_);
  if (ChangedSince(asked) || !CanUpdateData()) return;
  const bool same_time = std::exchange(Record().listed_mtime, listed.mtime) == listed.mtime ||
                         SameServerTime(Record().server_mtime, listed.mtime);
  const bool alike = listed.size == Record().size && listed.id == Record().id;
  if (alike && same_time) return;
  if (alike && !time_is_rounded_) {
    // It may only be the listing's clock, after a change to summer time: the next look-up tells.
    if (!IsAnHourOff(Record().server_mtime, listed.mtime))
      Record().mtime = ServerToLocalTime(listed.mtime);
    updated_at_ = platform::TimePoint::min();
    return;
  }
  const Merge merge = MergeLocked(listed);
  time_is_rounded_ = true;
  shows_former_time_ = same_time;
  lock.unlock();
  FinishMerge(merge, false);
}

void FileBase::ShowTimeOfOtherVersion(const _FS_FILE_V2& reported) {
  std::lock_guard lock(update_lock_);
  if (reported.mtime.empty() || !IsAtRest() || !IsListedAsOther(reported)) return;
  // An older one is most likely from before our own save: some services' listings lag behind.
  if (RFC3339ToLocalTM(reported.mtime) < RFC3339ToLocalTM(Record().server_mtime) &&
      !SameServerTime(Record().server_mtime, reported.mtime)) {
    return;
  }
  updated_at_ = platform::TimePoint::min();  // No download may add to what is cached of ours.
  const bool only_rounded =
      ListsRoundedTimes() && IsWholeMinute(reported.mtime) && reported.size == Record().server_size;
  if (!only_rounded) Record().mtime = ServerToLocalTime(reported.mtime);
}

void FileBase::CorrectUploadTime(const _FS_FILE_V2& found) {
  std::lock_guard lock(update_lock_);
  if (!is_upload_unconfirmed_ || !ListsRoundedTimes() || found.size != Record().server_size) return;
  const auto assumed = ParseRFC3339(Record().server_mtime), stored = ParseRFC3339(found.mtime);
  if (!assumed || !stored || std::abs(*assumed - *stored) != 1) return;
  Record().server_mtime = found.mtime;
  if (!server().keeps_own_times && !IsModified()) Record().mtime = ServerToLocalTime(found.mtime);
}

bool FileBase::ConfirmRecord(const _FS_FILE_V2& found, platform::TimePoint asked,
                             bool had_content) {
  std::lock_guard lock(update_lock_);
  CorrectUploadTime(found);
  if (!ChangedSince(asked)) TakeExpectedTimeLocked(found);
  // Programs go on seeing the listed time: to them the file has not changed.
  if (time_is_rounded_ && found.size == Record().server_size &&
      (!had_content || !IsOtherVersion(found))) {
    Record().server_ctime = found.ctime;
    Record().server_atime = found.atime;
    Record().server_mtime = found.mtime;
    // Unless that was the time of a version before this one, too.
    if (std::exchange(shows_former_time_, false)) Record().mtime = ServerToLocalTime(found.mtime);
  }
  if (IsOtherVersion(found)) return false;
  time_is_rounded_ = false;
  if (!ChangedSince(asked)) is_upload_unconfirmed_ = false;
  if (server().compares_versions && Record().ctx.empty()) Record().ctx = found.ctx;
  updated_at_ = platform::Now();
  return true;
}

void FileBase::TakeExpectedTimeLocked(const _FS_FILE_V2& reported) {
  const bool same_size = reported.size == Record().server_size;
  // Of a file that has replaced the server's, the record has no size to tell that one by.
  if (!expected_time_ || (!same_size && IsModified())) return;
  const bool not_yet = same_size && reported.mtime == Record().server_mtime;
  if (not_yet && !expected_time_->empty()) return;
  const auto time = std::move(expected_time_);
  const FileVersion expected{.size = Record().server_size, .mtime = *time, .is_assumed = true};
  if (!expected.Matches({.size = reported.size, .mtime = reported.mtime})) return;
  if (!IsModified()) {
    TakeTimesLocked(reported);
  } else if (!reported.mtime.empty()) {
    Record().server_mtime = reported.mtime;
  }
}

std::pair<long long, std::string> FileBase::ServerVersion() const {
  return ReadData([](const _FS_FILE_EXT& data) {
    return std::pair(data.server_size,
                     data.listed_mtime.empty() ? data.server_mtime : data.listed_mtime);
  });
}

// Against what the server said last, whatever has been changed here since.
bool FileBase::IsOther(const _FS_FILE_V2& reported, bool is_listed) const {
  return ReadData([&](const _FS_FILE_EXT& data) {
    const bool replaced = !server().ids_are_paths && !reported.id.empty() && !data.id.empty() &&
                          reported.id != data.id;
    if (replaced || (!is_folder_ && reported.size != data.server_size)) return true;
    const bool is_rounded = is_listed && ListsRoundedTimes() && IsWholeMinute(reported.mtime);
    if (reported.mtime == data.server_mtime) return false;
    if (is_rounded && reported.mtime == data.listed_mtime) return false;
    return !VersionOf(data).Matches(
        {.size = data.server_size, .mtime = reported.mtime, .is_rounded = is_rounded});
  });
}

// The access time has no say: on many servers our own download moves it.
bool FileBase::DiffersFrom(const _FS_FILE_V2& listed) const {
  const bool server_times = server().keeps_own_times;
  const auto time_differs = [&](const std::string& local, const std::string& server,
                                const std::string& reported) {
    if (reported.empty()) return false;
    return server_times ? server != reported : local != ServerToLocalTime(reported);
  };
  std::lock_guard lock(update_lock_);
  return IsOtherVersion(listed) || (!is_folder_ && Record().size != listed.size) ||
         (!Record().ctime.empty() &&
          time_differs(Record().ctime, Record().server_ctime, listed.ctime)) ||
         time_differs(Record().mtime, Record().server_mtime, listed.mtime);
}

FileBase::Merge FileBase::MergeLocked(const _FS_FILE_V2& listed) {
  Merge merge;
  TakeExpectedTimeLocked(listed);
  merge.changed = DiffersFrom(listed);
  if (merge.changed) ++merges_;
  merge.other_version = IsOtherVersion(listed) || Record().size != listed.size;
  if (merge.changed && !is_folder_) {
    merge.remote_content = !IsModified();
    if (merge.remote_content)
      merge.diff = DescribeListingDiff(Record(), listed, server().keeps_own_times);
  }

  const long long local_size = Record().size;
  const std::string context = merge.other_version ? "" : Record().ctx;
  merge.renamed = listed.name != Record().name && NameKey(listed.name) == NameKey(Record().name);
  if (merge.renamed) Record().name = listed.name;
  TakeRecordLocked(listed);
  // Which a listing doesn't tell.
  if (server().compares_versions && listed.ctx.empty()) Record().ctx = context;
  TakeTimesLocked(listed);
  if (!listed.id.empty()) SetServerId(listed.id);
  if (IsModified()) Record().size = local_size;
  if (merge.changed) Record().attr &= ~kAttrClearedByWrite;
  return merge;
}

void FileBase::FinishMerge(const Merge& merge, bool reinitialize) {
  std::function<void()> delete_old = [] {};
  if (merge.changed && !IsOfflineOnly()) {
    delete_old = ReplaceContent(!merge.other_version);
  } else if (merge.changed || reinitialize || merge.renamed) {
    ReinitializeCache(true);
  }
  if (!merge.changed) return;
  --merges_;
  merges_.notify_all();
  delete_old();  // Only now: it waits for downloads, and their readers may wait in AwaitMerges.

  const std::string path = BuildPath('/');
  DO_NOTIFY(NE_UPDATEITEM, path);
  if (merge.remote_content) {
    TS_LOG(MESSAGE, kLogFileSystem, "REMOTE-CHANGE path=%s known->listed:%s (#1239)", path.c_str(),
           merge.diff.c_str());
    CallContentChangeHook(GetFileSystem(), path);
  }
}

void FileBase::AwaitMerges() const {
  // Merges look for writers under this lock, so one that has missed our caller is counted by now.
  std::unique_lock lock(update_lock_);
  int merges = merges_;
  lock.unlock();
  for (; merges != 0; merges = merges_) merges_.wait(merges);
}

bool FileBase::UpdateAfterUpload(const _FS_FILE_V2* uploaded, const std::string& name,
                                 const std::string& parent) {
  std::lock_guard lock(update_lock_);
  const bool renamed = Record().name != name;
  const bool moved = Record().parent != parent;
  const auto parents = Record().parents;
  TakeRecordLocked(*uploaded);
  TakeTimesLocked(*uploaded);
  is_upload_unconfirmed_ = true;
  NoteOwnChange();
  if (!renamed && !moved) {
    SetServerId(uploaded->id);
    return false;
  }
  Record().parents = parents;
  TS_LOG(DEBUG, kLogFileSystem,
         "%s: %s during upload (%s@%s -> %s@%s) - keep live identity, drop uploaded id", __func__,
         !moved    ? "renamed"
         : renamed ? "renamed+moved"
                   : "moved",
         name.c_str(), parent.c_str(), Record().name.c_str(), Record().parent.c_str());
  return true;
}

void FileBase::UpdateAfterMove(const _FS_FILE_V2& moved, bool to_other_folder) {
  const bool keeps_times = MovesKeepTimes(to_other_folder);
  std::lock_guard lock(update_lock_);
  TakeContextLocked(moved);
  Record().parents = moved.parents;
  changed_at_ = platform::Now();
  NoteOwnChange();
  if (!keeps_times && IsModified()) ExpectNewTime();
  if (keeps_times && IsOtherVersion(moved)) {
    updated_at_ = platform::TimePoint::min();
  } else if (!IsModified()) {  // Local changes have times of their own, which they take along.
    TakeTimesLocked(moved);
  } else if (!moved.mtime.empty()) {
    Record().server_mtime = moved.mtime;  // So that it isn't taken for somebody else's save.
  }
}

void FileBase::TakeContextLocked(const _FS_FILE_V2& moved) {
  if (!server().compares_versions || !IsOtherVersion(moved)) Record().ctx = moved.ctx;
}

// All but the id, the name, the parent and the times.
void FileBase::TakeRecordLocked(const _FS_FILE_V2& reported) {
  constexpr unsigned kKind = kAttrFile | kAttrFolder | kAttrRoot;
  Record().attr = (Record().attr & (kLocallyKeptAttributes | kKind)) | (reported.attr & ~kKind);
  Record().size = Record().server_size = is_folder_ ? 0 : reported.size;
  Record().ctx = reported.ctx;
  Record().parents = reported.parents;
  time_is_rounded_ = shows_former_time_ = is_upload_unconfirmed_ = false;
  updated_at_ = changed_at_ = platform::Now();
}

// Where the server keeps its own times, the local ones stay for as long as the server's do.
void FileBase::TakeTimesLocked(const _FS_FILE_V2& reported) {
  const bool server_times = server().keeps_own_times;
  const auto take = [&](std::string& local, std::string& server, const std::string& text) {
    if (text.empty() || (server_times && server == text)) return;
    server = text;
    local = ServerToLocalTime(text);
  };
  take(Record().ctime, Record().server_ctime, reported.ctime);
  take(Record().atime, Record().server_atime, reported.atime);
  take(Record().mtime, Record().server_mtime, reported.mtime);
}

std::string FileBase::ServerToLocalTime(const std::string& text) const {
  return server().has_wall_clock_times ? AdjustServerTimeOffset(text) : text;
}

std::string FileBase::LocalToServerTime(time_t time) const {
  return server().has_wall_clock_times ? AdjustOffsetForServerTime(time)
                                       : NoAdjustOffsetForServerTime(time);
}

time_t FileBase::RFC3339ToStatTime(const std::string& text, bool local) {
  return local ? RFC3339ToLocalTM(text) : RFC3339ToTM(text);
}

void FileBase::DO_NOTIFY(NOTIFYEVENT event, const std::string& path) {
  // A notice that is lost costs at most a second of stale attributes.
  static_cast<void>(ChangeNotify(event, path));
}
