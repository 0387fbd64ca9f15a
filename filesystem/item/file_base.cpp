#include "filesystem/item/file_base.h"

#include <algorithm>
#include <utility>

#include "common/log.h"
#include "common/rfc3339.h"
#include "common/text_result.h"
#include "filesystem/serverops/server_clock.h"
#include "filesystem/serverops/server_return.h"

namespace {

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
      is_folder_(!item || (item->attr & kAttrFolder)),
      record_(server) {
  if (!connector) throw AERROR::ACCESS_VIOLATION;
  Record() = {server, item ? *item : RootItem(*connector, server.has_wall_clock_times)};
  updated_at_ = changed_at_ = told_since_ = platform::Now();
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

bool FileBase::MayHaveMissedSave() const {
  std::unique_lock lock(update_lock_);
  const bool is_distrusted = updated_at_ == platform::TimePoint::min();
  const Moment told{.time = is_distrusted ? changed_at_ : updated_at_};
  lock.unlock();
  const auto protocol = GetProtocol();
  return protocol && ServerReturn::Instance().MayHaveMissedOthersWork(*protocol, told);
}

bool FileBase::IsRecordOld() {
  const std::chrono::milliseconds limit(GetConfig().fileinfo_interval);
  return LastUpdateTime() < platform::Now() - limit || ReadData(&KnownVersion::IsTimeRounded);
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
  Record().ExpectTime(time);
}

void FileBase::ForgetExpectedTime() {
  std::lock_guard lock(update_lock_);
  Record().ForgetExpectedTime();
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

void FileBase::Update(const _FS_FILE_V2& listed, bool force) {
  std::unique_lock lock(update_lock_);
  if (!GetProtocol() || (!force && !CanUpdateData())) return;
  const Merge merge = MergeLocked(listed);
  lock.unlock();
  FinishMerge(merge);
}

void FileBase::UpdateUnlessChangedSince(const _FS_FILE_V2& reported, platform::TimePoint asked,
                                        bool is_listed) {
  using News = KnownVersion::News;
  std::unique_lock lock(update_lock_);
  if (ChangedSince(asked) || !GetProtocol() || !CanUpdateData()) return;
  const News news = is_listed ? Record().TakeListedTime(reported) : News::kToTake;
  const bool is_distrusted = updated_at_ == platform::TimePoint::min();
  if (news == News::kNone && Record().IsToldByListings() && !is_distrusted)
    updated_at_ = std::max(updated_at_, asked);
  if (news == News::kInDoubt) {
    DistrustRecord();
    changed_at_ = platform::Now();  // A look-up that was asked before knows nothing of it.
  }
  if (news != News::kToTake) return;
  const Merge merge = MergeLocked(reported, is_listed);
  lock.unlock();
  FinishMerge(merge);
}

void FileBase::ShowTimeOfOtherVersion(const _FS_FILE_V2& reported) {
  std::lock_guard lock(update_lock_);
  // No download may add to what is cached of ours.
  if (IsAtRest() && Record().ShowTimeOfOther(reported)) DistrustRecord();
}

bool FileBase::ConfirmRecord(const _FS_FILE_V2& found, platform::TimePoint asked,
                             bool had_content) {
  std::lock_guard lock(update_lock_);
  const bool is_new = !ChangedSince(asked);
  if (Record().IsOther(found)) told_since_ = platform::Now();
  if (!Record().TakeAnswer(found, had_content, is_new, IsModified())) return false;
  if (is_new) Record().NotePast(IsMinuteOver(found, asked));
  if (is_new || updated_at_ != platform::TimePoint::min()) updated_at_ = platform::Now();
  return true;
}

// No clock is needed where the server has told of the version for long enough. Else a day covers
// wrong zones, and listings that tell only the day.
bool FileBase::IsMinuteOver(const _FS_FILE_V2& found, platform::TimePoint asked) const {
  constexpr std::chrono::seconds kMinute{70};
  constexpr time_t kDay = 24 * 60 * 60;
  const auto protocol = GetProtocol();
  const auto saved = ParseRFC3339(found.mtime);
  return saved && protocol &&
         (asked - told_since_ >= kMinute || TimeOnServer(*protocol) - *saved > kDay);
}

FileBase::Merge FileBase::MergeLocked(const _FS_FILE_V2& listed, bool is_listed) {
  Merge merge;
  KnownVersion& known = Record();
  known.TakeExpectedTime(listed, IsModified());
  merge.changed = known.DiffersFrom(listed);
  if (merge.changed) ++merges_;
  merge.other_version = known.IsOther(listed) || known.size != listed.size;
  if (merge.other_version) told_since_ = platform::Now();
  if (merge.changed && !is_folder_) {
    merge.remote_content = !IsModified();
    if (merge.remote_content)
      merge.diff = DescribeListingDiff(known, listed, server().keeps_own_times);
  }

  const long long local_size = known.size;
  const std::string context = merge.other_version ? "" : known.ctx;
  merge.renamed = listed.name != known.name && NameKey(listed.name) == NameKey(known.name);
  if (merge.renamed) known.name = listed.name;
  known.Take(listed, is_listed);
  // Which a listing doesn't tell.
  if (server().compares_versions && listed.ctx.empty()) known.ctx = context;
  updated_at_ = changed_at_ = platform::Now();
  if (!listed.id.empty()) SetServerId(listed.id);
  if (IsModified()) known.size = local_size;
  if (merge.changed) known.attr &= ~kAttrClearedByWrite;
  return merge;
}

void FileBase::FinishMerge(const Merge& merge) {
  std::function<void()> delete_old = [] {};
  if (merge.changed && !IsOfflineOnly()) {
    delete_old = ReplaceContent(!merge.other_version);
  } else if (merge.changed || merge.renamed) {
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
  KnownVersion& known = Record();
  const bool renamed = known.name != name;
  const bool moved = known.parent != parent;
  const auto parents = known.parents;
  known.TakeUpload(*uploaded);
  updated_at_ = changed_at_ = told_since_ = platform::Now();
  NoteOwnChange();
  if (!renamed && !moved) {
    SetServerId(uploaded->id);
    return false;
  }
  known.parents = parents;
  TS_LOG(DEBUG, kLogFileSystem,
         "%s: %s during upload (%s@%s -> %s@%s) - keep live identity, drop uploaded id", __func__,
         !moved    ? "renamed"
         : renamed ? "renamed+moved"
                   : "moved",
         name.c_str(), parent.c_str(), known.name.c_str(), known.parent.c_str());
  return true;
}

void FileBase::UpdateAfterMove(const _FS_FILE_V2& moved, bool to_other_folder) {
  const bool keeps_times = MovesKeepTimes(to_other_folder);
  std::lock_guard lock(update_lock_);
  changed_at_ = platform::Now();
  NoteOwnChange();
  if (!Record().TakeMove(moved, keeps_times, IsModified())) DistrustRecord();
}

time_t FileBase::RFC3339ToStatTime(const std::string& text, bool local) {
  return local ? RFC3339ToLocalTM(text) : RFC3339ToTM(text);
}

void FileBase::DO_NOTIFY(NOTIFYEVENT event, const std::string& path) {
  INotifier* const notifier = GetFileSystem()->GetNotifier();
  if (!notifier) {
    TS_LOG(ERROR, kLogFileSystem, "ChangeNotify: Failed to get notifier");
  } else {
    // A notice that is lost costs at most a second of stale attributes.
    static_cast<void>(notifier->ChangeNotify(event, path));
  }
}
