#include "filesystem/item/file_cache.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <utility>
#include <vector>

#include "common/content_comparison.h"
#include "common/learned_features.h"
#include "common/log.h"
#include "common/protocol_call.h"
#include "common/text.h"
#include "filesystem/base/bindings.h"
#include "filesystem/item/item_record.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/serverops/server_clock.h"
#include "filesystem/serverops/server_op.h"

namespace {

constexpr long long kSavePieceSize = 1 << 20;
constexpr std::chrono::seconds kMoment{3};
constexpr std::chrono::milliseconds kCancelCheck{50};
constexpr std::chrono::seconds kQuickAnswer{1};
constexpr long long kWorthComparing = kMiB;
constexpr int kComparisons = 3;  // For one download, while the file goes on changing.

std::atomic<unsigned long long> g_last_object_serial = 0;

// Notes how far a download has come, and takes no byte of a version that isn't expected.
class CountingSink final : public IFetchCallback {
 public:
  struct Checks {
    std::function<bool(long long size, const std::string& tag)> is_expected;
    std::function<bool(const std::string& mtime)> is_expected_time;
  };

  // `note_piece` is called with each piece, and whether its download tells a tag. It is false when
  // that has become another version's than what is read now.
  CountingSink(IFetchCallback* sink, long long start, Checks checks,
               std::function<bool(Range, bool)> note_piece)
      : sink_(sink),
        reached_(start),
        checks_(std::move(checks)),
        note_piece_(std::move(note_piece)) {}

  // Before each download: no byte may come of which the answer doesn't tell this.
  struct Wants {
    bool time;  // Or a tag.
    bool size;
  };
  void Begin(Wants wants) {
    wants_ = wants;
    tells_tag_ = tells_time_ = is_of_other_time_ = false;
    told_size_ = -1;
    refuses_size_ = false;
  }

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override {
    if (length == 0) return sink_->FetchWrite(offset, data, length, written);
    // Perhaps.
    is_of_other_time_ |=
        (wants_.time && !tells_tag_ && !tells_time_) || (wants_.size && told_size_ < 0);
    // Noted first: the sink wakes the reader.
    if (!refused()) is_of_other_time_ = !note_piece_({offset, offset + length}, tells_tag_);
    if (refused()) return AERROR::FILE_READ_FAILED;
    const AERROR result = sink_->FetchWrite(offset, data, length, written);
    if (result == AERROR::SUCCESS && offset <= reached_)
      reached_ = std::max(reached_, offset + length);
    return result;
  }

  void FetchVersion(long long size, const std::string& tag) override {
    tells_tag_ = !tag.empty();
    told_size_ = size;
    refuses_size_ = !checks_.is_expected(size, tag);
  }
  bool WantsTime() override { return wants_.time; }
  void FetchTime(const std::string& mtime) override {
    tells_time_ = true;
    is_of_other_time_ = !checks_.is_expected_time(mtime) && wants_.time;
  }

  long long reached() const { return reached_; }
  bool is_refused_by_time() const { return is_of_other_time_ && tells_time_ && !tells_tag_; }
  // The size that the last answer told of the whole file, or -1, when it was refused.
  std::optional<long long> refused() const {
    const bool is_refused = refuses_size_ || is_of_other_time_;
    return is_refused ? std::optional(told_size_) : std::nullopt;
  }

 private:
  IFetchCallback* const sink_;
  long long reached_;
  const Checks checks_;
  const std::function<bool(Range, bool)> note_piece_;
  Wants wants_{};
  // Of the last answer.
  bool tells_tag_ = false, tells_time_ = false;
  bool refuses_size_ = false, is_of_other_time_ = false;
  long long told_size_ = -1;
};

}  // namespace

void FileCache::DeleteObject(const std::shared_ptr<ICacheObj>& object) {
  if (!object) return;
  object->Close(true);
  std::shared_lock lock(g_cache_lock);
  if (g_cache_system) g_cache_system->Close(object);
}

AERROR FileCache::SwitchObject(const std::shared_ptr<ICacheObj>& object, char mode, long long size,
                               IFetch* fetch) {
  std::shared_lock lock(g_cache_lock);
  if (!g_cache_system) return AERROR::CACHE_NOT_OPENED;
  return g_cache_system->SetCacheMode(object, mode, size, fetch);
}

std::string FileCache::BuildPathForCache() {
  return NameKey(string_format("%p:%s/%s#%llu", static_cast<void*>(GetProtocol().get()),
                               SnapshotParentId().c_str(), SnapshotFilename().c_str(),
                               binding().object_serial));
}

// A writer opens its handle before it asks for the object, so under the object lock the answer
// holds.
bool FileCache::HoldsOnlyCopy() { return IsOpenForWriting() || IsModified() || IsOfflineOnly(); }

AERROR FileCache::OpenCache(char mode) {
  if (IsFolder()) return AERROR::FAILED;
  std::unique_lock lock(binding().object_lock);
  std::shared_ptr<ICacheObj> old;
  if (binding().object) {
    const AERROR switched = SwitchModeLocked(mode);
    if (switched == AERROR::SUCCESS || HoldsOnlyCopy()) return switched;
    old = TakeObjectLocked();
  }
  const AERROR result = OpenObjectLocked(mode);
  lock.unlock();
  DeleteObject(old);
  return result;
}

AERROR FileCache::OpenObjectLocked(char mode) {
  binding().object_serial = ++g_last_object_serial;
  TrustContent();
  const std::string key = BuildPathForCache();
  std::shared_lock lock(g_cache_lock);
  if (g_cache_system) binding().object = g_cache_system->Open(key, mode, Size(), this);
  binding().mode = mode;
  // Else a program may have read what this object has never held.
  std::lock_guard update_lock(GetUpdateLock());
  if (mode == kCacheRead && !content_seen_) binding().fetched.emplace();
  return binding().object ? AERROR::SUCCESS : AERROR::CACHE_NOT_OPENED;
}

std::shared_ptr<ICacheObj> FileCache::TakeObjectLocked() {
  binding().detached = false;
  discard_deferred_ = false;
  return std::exchange(binding().object, nullptr);
}

AERROR FileCache::SetCacheMode(char mode) {
  std::unique_lock lock(binding().object_lock);
  if (!binding().object) return AERROR::CACHE_NOT_OPENED;
  if (mode != kCacheDetached) return SwitchModeLocked(mode);
  if (std::exchange(binding().detached, true)) return AERROR::SUCCESS;
  const auto object = binding().object;
  lock.unlock();  // Detaching waits for downloads.
  return SwitchObject(object, kCacheDetached, Size(), this);
}

AERROR FileCache::SwitchModeLocked(char mode) {
  if (mode == binding().mode || (mode == kCacheRead && (binding().detached || HoldsOnlyCopy())))
    return AERROR::SUCCESS;
  const _FS_FILE_EXT data = SnapshotData();
  AERROR result = AERROR::SUCCESS;
  // What the server's copy has grown by must not be taken for a local hole.
  if (mode == kCacheWrite && binding().object->GetFileSize() < data.server_size) {
    result = SwitchObject(binding().object, kCacheRead, data.server_size, this);
  }
  if (result == AERROR::SUCCESS) result = SwitchObject(binding().object, mode, data.size, this);
  if (result == AERROR::SUCCESS) binding().mode = mode;
  return result;
}

void FileCache::CloseCache() {
  if (!binding_.Find()) return;
  ForgetFormerContent()();
  std::unique_lock lock(binding().object_lock);
  const auto object = TakeObjectLocked();
  lock.unlock();
  DeleteObject(object);
}

std::shared_ptr<ICacheObj> FileCache::GetCacheObject() const {
  if (!binding_.Find()) return nullptr;
  std::lock_guard lock(binding().object_lock);
  return binding().object;
}

void FileCache::ReinitializeCache(bool keep) {
  if (IsFolder()) return;
  if (keep) {
    Rehash();
  } else {
    ReplaceObject(/*is_same_version=*/false, /*under_writers=*/false)();
  }
}

void FileCache::RefetchContent() {
  if (!IsFolder()) ReplaceObject(/*is_same_version=*/true, /*under_writers=*/false)();
}

std::function<void()> FileCache::ReplaceContent(bool is_same_version) {
  if (IsFolder()) return [] {};
  return ReplaceObject(is_same_version, /*under_writers=*/true);
}

void FileCache::ReattachCache() {
  {
    std::lock_guard lock(binding().object_lock);
    if (!std::exchange(binding().detached, false)) return;
  }
  Rehash();
}

bool FileCache::IsContentCached() const {
  const std::shared_ptr<ICacheObj> object = GetCacheObject();
  return object && object->IsComplete();
}

std::string FileCache::CompleteCacheFile() const {
  char path[PATH_MAX];
  const std::shared_ptr<ICacheObj> object = GetCacheObject();
  return object && object->GetCompleteFilePath(path, sizeof path) ? path : "";
}

bool FileCache::HoldsContent() const {
  const auto object = GetCacheObject();
  return content_seen_ || (object && object->GetCachedBytes() > 0);
}

// Most servers tell times by the second; a little more is for answers that take their time.
bool FileCache::IsOfThisMoment(const IProtocol_V2& connector, const std::string& server_time,
                               std::chrono::seconds ago) const {
  if (server().reports_changes) return false;
  const time_t saved = RFC3339ToStatTime(server().ToLocalTime(server_time), StatTimesAreLocal());
  return std::abs(TimeOnServer(connector) - ago.count() - saved) < kMoment.count();
}

bool FileCache::IsBeingSaved() {
  const auto connector = GetProtocol();
  if (!connector || IsRecordOld() || IsContentCached()) return false;
  const auto age = platform::Now() - LastUpdateTime();
  return IsOfThisMoment(*connector,
                        ReadData([](const _FS_FILE_EXT& data) { return data.server_mtime; }),
                        std::chrono::duration_cast<std::chrono::seconds>(age));
}

bool FileCache::MayBeOutdatedUnseen() const {
  if (!binding_.Find() || IsOfflineOnly()) return false;
  std::lock_guard lock(GetUpdateLock());
  const auto fetched = binding().fetched_when_saved;
  return fetched && LastUpdateTime() >= *fetched + kMoment;
}

bool FileCache::WasSavedAgain() const {
  if (!binding_.Find()) return false;
  std::lock_guard lock(GetUpdateLock());
  return binding().saved_again;
}

void FileCache::SuspectContent() {
  if (!binding_.Find()) return;
  std::lock_guard lock(GetUpdateLock());
  binding().fetched_when_saved = platform::TimePoint::min();
}

void FileCache::TrustContent() {
  std::lock_guard lock(GetUpdateLock());
  binding().served.reset();
  binding().fetched_when_saved.reset();
  binding().untold = {};
  binding().fetched.reset();
  binding().same_so_far.reset();
  binding().saved_again = false;
}

FileCache::UntoldDownloads FileCache::GetUntoldDownloads() const {
  if (!binding_.Find()) return {};
  std::lock_guard lock(GetUpdateLock());
  return binding().untold;
}

void FileCache::ConfirmDownloads(platform::TimePoint asked) {
  if (!binding_.Find()) return;
  std::lock_guard lock(GetUpdateLock());
  if (binding().untold.last <= asked) binding().untold = {};
}

void FileCache::Rehash() {
  if (!binding_.Find()) return;
  std::lock_guard lock(binding().object_lock);
  if (!binding().object || binding().detached) return;
  const std::string index = binding().object->GetHashIndex();
  const std::string key = BuildPathForCache();
  std::shared_lock cache_lock(g_cache_lock);
  if (index == key || !g_cache_system) return;
  const std::string name = SnapshotFilename();
  // The old key is as unique as the new one, so a failure does no harm.
  if (const AERROR result = g_cache_system->Rehash(index, key, name); result != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogFileSystem, "%s: %s : %s", __func__, GetAERRORA(result), name.c_str());
  }
}

std::function<void()> FileCache::ReplaceObject(bool is_same_version, bool under_writers) {
  constexpr char kCaller[] = "ReinitializeCache";
  std::unique_lock lock(binding().object_lock);
  if (binding().object && IsOpenForWriting() && !under_writers) {
    discard_deferred_ = true;
    TS_LOG(
        MESSAGE, kLogFileSystem,
        "CACHE-VERIFY[REINIT_DEFERRED] %s : handles open - discard deferred to the next open: %s",
        kCaller, SnapshotFilename().c_str());
    return [] {};
  }
  discard_deferred_ = false;
  if (IsModified()) return [] {};
  // Changes that the user has given up may have left a size of their own.
  if (ReadData([](const _FS_FILE_EXT& data) { return data.size != data.server_size; })) {
    EditData([](_FS_FILE_EXT& data) { data.size = data.server_size; });
  }
  if (!is_same_version) OnOtherVersionLocked(content_seen_.exchange(false), under_writers);
  const auto old = TakeObjectLocked();
  if (old) {
    TS_LOG(
        MESSAGE, kLogFileSystem,
        "CACHE-VERIFY[REINIT_DISCARD] %s : server content changed - discarding cached sectors: %s",
        kCaller, SnapshotFilename().c_str());
    // Without an object reads go straight to the server, and the next open tries again.
    static_cast<void>(OpenObjectLocked(kCacheRead));
  }
  lock.unlock();
  // Before the next open, which would go on with the pages of the old version until they are gone.
  DO_NOTIFY(NE_UPDATECONTENT, BuildPath('/'));
  return [old] { DeleteObject(old); };
}

AERROR FileCache::TruncateCache(long long size) {
  std::lock_guard lock(binding().object_lock);
  AERROR result = binding().object ? SwitchModeLocked(kCacheWrite) : OpenObjectLocked(kCacheWrite);
  if (result == AERROR::SUCCESS) result = binding().object->Truncate(size);
  if (result == AERROR::SUCCESS) EditData([size](_FS_FILE_EXT& data) { data.size = size; });
  return result;
}

AERROR FileCache::FillEmptySectors(std::shared_ptr<_FS_HANDLE> handle, long long limit_ms) {
  const auto object = GetCacheObject();
  if (!object) return AERROR::CACHE_NOT_OPENED;
  return object->FillEmptySectors(this, std::move(handle), limit_ms);
}

AERROR FileCache::SaveCacheToFile(std::shared_ptr<_FS_HANDLE_EXT> handle, const _FS_FILE_V2* item,
                                  const std::string& path) {
  const auto object = GetCacheObject();
  if (!object) return AERROR::CACHE_NOT_OPENED;
  std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "we"), fclose);
  if (!file) return AERROR::FAILED;

  std::vector<char> buffer(std::min(kSavePieceSize, item->size));
  _READDATA request{.buffer = buffer.data(), .handle = std::move(handle), .file_size = item->size};
  for (; request.offset < item->size; request.offset += request.length) {
    request.length = std::min(kSavePieceSize, item->size - request.offset);
    request.done = 0;
    if (object->Read(&request) != AERROR::SUCCESS || request.done != request.length) {
      return AERROR::SAVE_FAILED;
    }
    if (fwrite(buffer.data(), request.length, 1, file.get()) != 1)
      return AERROR::CACHE_WRITE_FAILED;
  }
  return fclose(file.release()) == 0 ? AERROR::SUCCESS : AERROR::CACHE_WRITE_FAILED;
}

AERROR FileCache::Fetch(long long offset, long long length, std::shared_ptr<_FS_HANDLE> handle,
                        IFetchCallback* sink) {
  const auto connector = GetProtocol();
  if (!handle || !connector) return AERROR::FAILED;
  std::optional<long long> confirmed;  // Refused, and the look-up found no other version.
  std::optional<FileVersion> same_so_far;
  int comparisons = 0;
  bool tells_size = false;
  bool is_first_look = false;
  std::string told_time;
  platform::TimePoint asked;
  const auto is_expected = [&](long long size, const std::string& tag) {
    tells_size = size >= 0;
    const bool tells_all = tells_size && !told_time.empty();
    if (is_first_look && !(tells_all && TakeFirstLook(size, told_time, asked))) return false;
    if (!tag.empty()) binding().downloads_tell_version = true;
    if (same_so_far && tag.empty() && size == same_so_far->size) return true;
    return IsExpectedVersion({size, tag}, confirmed);
  };
  const auto is_expected_time = [&](const std::string& mtime) {
    binding().downloads_tell_version = true;
    told_time = mtime;
    if (is_first_look) return true;  // TakeFirstLook judges it, with the size.
    if (same_so_far) return same_so_far->Matches({same_so_far->size, mtime});
    return std::ranges::any_of(KnownVersions(), [&](const FileVersion& version) {
      return version.Matches({version.size, mtime});
    });
  };
  const auto note_piece = [&](Range piece, bool tells_tag) {
    std::lock_guard lock(GetUpdateLock());
    const auto& same = binding().same_so_far;
    if (same && !(same_so_far && same_so_far->mtime == same->mtime)) return false;
    if (binding().fetched) binding().fetched->Add(piece);
    if (binding().fetched && binding().fetched->total() > kWorthComparing)
      binding().fetched.reset();
    // It tells which it is as it begins. On a disk the file may be overwritten while it is sent.
    const bool may_change = server().has_real_folders && platform::Now() - asked > kQuickAnswer;
    if (!tells_tag || may_change) binding().untold.Add(piece.length(), tells_size, asked);
    return true;
  };
  CountingSink counter(sink, offset, {is_expected, is_expected_time}, note_piece);
  const auto give_up = [&] { return !handle->IsOpened(); };
  for (;;) {
    if (!AwaitPendingMove(give_up)) {
      return handle->IsOpened() ? AERROR::TIMEDOUT : AERROR::INVALID_HANDLE;
    }
    const std::string id = SnapshotId();
    if (id.empty()) return AERROR::FAILED;
    if (WasContentSeen() && counter.is_refused_by_time() && comparisons++ < kComparisons) {
      same_so_far = FindSameSoFar(*connector, id, offset + length, handle);
    } else {
      same_so_far = counter.refused() ? std::nullopt : SameSoFar(offset + length);
    }
    confirmed = same_so_far ? std::nullopt : counter.refused();
    // What is to stand beside bytes that a program has read must be of their version. Where no
    // download tells that, a look-up does.
    const bool is_looked_up = confirmed || (WasContentSeen() && !DownloadsTellVersion());
    is_first_look = !confirmed && !same_so_far && offset == 0 &&
                    length >= ReadData(&_FS_FILE_EXT::server_size) && IsFirstLook();
    AERROR result = is_looked_up                   ? ConfirmVersion({}, give_up)
                    : is_first_look || same_so_far ? AERROR::SUCCESS
                                                   : ConfirmBeforeDownload(*handle);
    long long end = 0;
    {
      std::lock_guard lock(GetUpdateLock());
      if (IsMovePending() || SnapshotId() != id) continue;
      ReadData([&](const _FS_FILE_EXT& data) {
        end = std::min(offset + length, data.server_size);
        if (IsOfThisMoment(*connector, data.server_mtime))
          binding().fetched_when_saved = platform::Now();
        if (handle->context != data.ctx) handle->context = data.ctx;  // Downloads share the handle.
      });
    }
    const long long start = counter.reached();
    // When the file has just become shorter, its old object is about to be replaced. A success
    // would fill that up with zeros.
    const AERROR complete = end < offset + length ? AERROR::FILE_READ_FAILED : AERROR::SUCCESS;
    if (start >= end) return result == AERROR::SUCCESS ? complete : result;

    std::string message;
    if (result == AERROR::SUCCESS && handle->IsOpened()) {
      asked = platform::Now();
      counter.Begin(
          {.time = is_first_look || (WasContentSeen() && !is_looked_up), .size = is_first_look});
      result = CallProtocol(*connector, &message, [&](char** msg) {
        return connector->Read(id.c_str(), start, end - start, handle, &counter, msg);
      });
    }
    if (result == AERROR::SUCCESS) ServerReturn::Instance().NoteOutcome(*connector, result);
    if (!handle->IsOpened()) return AERROR::INVALID_HANDLE;
    if (result == AERROR::SUCCESS && counter.reached() < end) result = AERROR::FILE_READ_FAILED;
    if (result == AERROR::SUCCESS) return complete;
    if (result == AERROR::READ_CANCELED) return result;
    if (IsMovePending() || SnapshotId() != id) continue;  // Renamed under our feet.
    if (counter.refused() && !confirmed) continue;
    std::lock_guard lock(GetUpdateLock());
    binding().fetch_failure = std::make_unique<std::string>(std::move(message));
    return result;
  }
}

// The server's version, if all that was fetched of the former one stands in it, too: who goes on
// reading then reads that one. So a log can be read while it grows.
std::optional<FileVersion> FileCache::FindSameSoFar(IProtocol_V2& connector, const std::string& id,
                                                    long long end,
                                                    const std::shared_ptr<_FS_HANDLE>& handle) {
  const std::shared_ptr<ICacheObj> object = GetCacheObject();
  if (!object || HoldsOnlyCopy()) return std::nullopt;
  std::unique_lock lock(GetUpdateLock());
  if (!binding().fetched) return std::nullopt;
  const std::vector<Range> fetched = binding().fetched->Parts(kAnyFile);
  lock.unlock();
  _FS_FILE_V2 found = ReadData(AsLastReported);
  const long long size = found.size;
  if (RefreshItem(connector, id, &found, nullptr) != AERROR::SUCCESS) return std::nullopt;
  if (found.mtime.empty() || found.size < size) return std::nullopt;
  PreventTimeoutCacheIO ours(object);
  const bool is_same = std::ranges::all_of(fetched, [&](Range range) {
    return CompareContent(connector, id, range.begin, range.end, ours, handle) == AERROR::SUCCESS;
  });
  if (!is_same || object != GetCacheObject()) return std::nullopt;
  lock.lock();
  // What has come meanwhile may be the former one's.
  if (!binding().fetched || binding().fetched->Parts(kAnyFile) != fetched) return std::nullopt;
  binding().same_so_far = FileVersion{found.size, found.mtime};
  return SameSoFar(end);
}

// Who reads up to the former end takes it for the file's. Only a file that has that end, too, has
// been appended to; another one would be cut.
std::optional<FileVersion> FileCache::SameSoFar(long long end) const {
  std::lock_guard lock(GetUpdateLock());
  const long long size = ReadData([](const _FS_FILE_EXT& data) { return data.server_size; });
  const std::optional<FileVersion>& same = binding().same_so_far;
  const bool reads_end = end >= size && same && same->size != size;
  const bool knows_end = binding().fetched && binding().fetched->FirstGap({size - 1, size}).empty();
  return reads_end && !knows_end ? std::nullopt : same;
}

// Whether a download's bytes may be stored. Else they are another version's, or those of a page
// that something on the way, such as a hotel's login, has put in the file's place. But some servers
// tell of a download another size than they list, or none: they do so again after a look-up.
bool FileCache::IsExpectedVersion(const ServedVersion& version,
                                  std::optional<long long> confirmed_size) {
  std::lock_guard lock(GetUpdateLock());
  std::optional<ServedVersion>& before = binding().served;
  // Tags can differ for other reasons, but no look-up tells two saves within one second apart.
  if (before && binding().fetched_when_saved && !before->tag.empty() && !version.tag.empty() &&
      before->tag != version.tag) {
    binding().saved_again = true;
    return false;
  }
  const long long listed = ReadData([](const _FS_FILE_EXT& data) { return data.server_size; });
  const bool expected =
      version.size == confirmed_size || (before ? version == *before : version.size == listed);
  if (expected) before = version;
  return expected;
}

bool FileCache::DownloadsTellVersion() const {
  const std::shared_ptr<IProtocol_V2> connector = GetProtocol();
  const bool tells_less = connector && connector->GetFeature() & kFeatureDownloadsTellLess;
  return (server().lists_rounded_times && !tells_less) || binding().downloads_tell_version;
}

std::optional<std::string> FileCache::TakeFetchFailure() {
  std::lock_guard lock(GetUpdateLock());
  const std::unique_ptr<std::string> failure = std::move(binding().fetch_failure);
  return failure ? std::optional(*failure) : std::nullopt;
}

std::string FileCache::GetContext() {
  return ReadData([](const _FS_FILE_EXT& data) { return data.ctx; });
}

void FileCache::SetPendingMove(std::shared_future<void> done) {
  std::lock_guard lock(GetUpdateLock());
  binding().pending_move = std::move(done);
}

bool FileCache::IsMovePending() const {
  if (!binding_.Find()) return false;
  std::lock_guard lock(GetUpdateLock());
  return binding().pending_move.valid() &&
         binding().pending_move.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
}

bool FileCache::AwaitPendingMove(const std::function<bool()>& give_up) {
  std::unique_lock lock(GetUpdateLock());
  const std::shared_future<void> move = binding().pending_move;
  lock.unlock();
  const platform::TimePoint begun = platform::Now();
  while (!give_up()) {
    if (!move.valid() || move.wait_for(kCancelCheck) == std::future_status::ready) return true;
    if (PathOpChain::Instance().IsHeldUp(GetMountPoint(), SnapshotId(), begun)) return false;
  }
  return false;
}
