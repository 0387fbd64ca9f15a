// The layer that ties a file to its object in the block cache, and downloads what that lacks.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "cache/cache.h"
#include "common/range_set.h"
#include "filesystem/base/lazy.h"
#include "filesystem/item/file_base.h"
#include "filesystem/item/file_handles.h"

// Modes are the cache's: 'r' (the server has it all, so parts may be evicted), 'w' (holds local
// changes) and 'd' (the node has left the tree; its open handles read and write on).
//
// No two objects ever share a key, so a new file never meets the content of a former one of its
// name. Lock order: the object lock, then g_cache_lock, then the update lock.
class FileCache : public FileBase, public IFetch {
 public:
  using FileBase::FileBase;

  // Gives the node an object in that mode. FAILED for a folder, else CACHE_NOT_OPENED when there is
  // none.
  AERROR OpenCache(char mode);
  // Cheap when the object is in that mode. 'r' changes nothing while the content is, or may become,
  // the only copy. An object in 'd' can still be made writable.
  AERROR SetCacheMode(char mode);
  // Deletes the content and waits for its downloads to end.
  void CloseCache();

  std::shared_ptr<ICacheObj> GetCacheObject() const;
  bool IsCacheOpened() const { return GetCacheObject() != nullptr; }
  bool IsContentCached() const;
  std::string CompleteCacheFile() const;  // Empty while parts are missing.

  // A discard spares local changes, and is put off while a write handle is open. Handles that have
  // seen the old content fail from then on.
  void ReinitializeCache(bool keep) override;
  // Discards it although the file is the same version, so that its open handles go on.
  void RefetchContent();
  // Not put off: a merge that meets writers has found that they have changed nothing.
  std::function<void()> ReplaceContent(bool is_same_version) override;
  // While this is set the next open calls ReinitializeCache(false).
  bool IsDiscardDeferred() const { return discard_deferred_; }
  void DeferDiscard() { discard_deferred_ = true; }
  // The cached content may be another version's, which no look-up can tell. A later open fetches it
  // again, once the server has been heard.
  void SuspectContent();

  // Sets the size of the object and of the record.
  AERROR TruncateCache(long long size);
  // The same for the size 0, but what the file held is kept aside until it is brought back or
  // forgotten (emptied_content.cpp). These do nothing when nothing is.
  AERROR EmptyContent();
  void BringBackFormerContent();
  std::function<void()> ForgetFormerContent();  // The answer deletes it, as for ReplaceContent.
  bool HasFormerContent() const;
  bool HasUnsentFormerContent() const;
  bool BeginsAsFormerContent(long long length) const;  // Also if neither can be read.
  // Downloads all that is missing; closing `handle` ends that with INVALID_HANDLE.
  AERROR FillEmptySectors(std::shared_ptr<_FS_HANDLE> handle = nullptr, long long limit_ms = 0);
  // Copies the first `item->size` bytes to a local file. It downloads nothing: a missing part is
  // SAVE_FAILED. A failure leaves the partial file.
  AERROR SaveCacheToFile(std::shared_ptr<_FS_HANDLE_EXT> handle, const _FS_FILE_V2* item,
                         const std::string& path);

  // Delivers the range, or fails; also where the server's copy ends before it.
  AERROR Fetch(long long offset, long long length, std::shared_ptr<_FS_HANDLE> handle,
               IFetchCallback* sink) override;
  std::string GetContext() override;

  // The node has its new name, the server's copy gets it when `done` is ready. Until then that name
  // is another file's or nobody's, so downloads and look-ups must wait.
  void SetPendingMove(std::shared_future<void> done);
  bool IsMovePending() const;

 protected:
  // Takes no lock.
  virtual bool IsOpenForWriting() = 0;
  // Before each download: SUCCESS when what it brings will fit what is cached.
  virtual AERROR ConfirmBeforeDownload(const _FS_HANDLE& download) = 0;
  // Whether a download of the whole file can take the place of the look-up that is due.
  virtual bool IsFirstLook() = 0;
  // The answer of such a one, which was asked for at that time: false if it isn't the version that
  // the record has.
  virtual bool TakeFirstLook(long long size, const std::string& mtime,
                             platform::TimePoint asked) = 0;
  // SUCCESS when the server, asked at most `max_age` ago, has the version that is now cached.
  virtual AERROR ConfirmVersion(std::chrono::milliseconds max_age,
                                const std::function<bool()>& give_up) = 0;
  // Under the object lock, when another version takes the place of the cached one: somebody else's,
  // or what has become of our own.
  virtual void OnOtherVersionLocked(bool content_seen, bool is_others) = 0;

  // Takes SetCacheMode('d') back, for a node that has stayed in the tree.
  void ReattachCache();
  // A program has read or written the cached version.
  void NoteContentSeen() { content_seen_ = true; }
  void ForgetContentSeen() { content_seen_ = false; }
  bool WasContentSeen() const { return content_seen_; }
  bool HoldsContent() const;
  void TrustContent();  // It is empty, or the server has just been given it.
  // What has come in downloads that told no version, or took long, so that a save may have crossed
  // them. Only a look-up that was asked for after the last byte shows that.
  struct UntoldDownloads {
    void Add(long long length, bool tells_size, platform::TimePoint when_asked) {
      last = platform::Now();
      if (bytes == 0) asked = when_asked, first = last;
      bytes += length;
      is_sized = is_sized && tells_size && when_asked == asked;
    }
    long long bytes = 0;
    bool is_sized = true;                    // All in one request, which has told the file's size.
    platform::TimePoint asked, first, last;  // The first request; the first bytes, and the last.
  };
  // By a tag, or a time if that is asked for.
  bool DownloadsTellVersion() const;
  UntoldDownloads GetUntoldDownloads() const;
  void ConfirmDownloads(platform::TimePoint asked);
  // Whether downloads have told two tags, so that the file may have been saved twice in a second.
  bool WasSavedAgain() const;
  // Whether a second save may have followed the cached one so soon that its time is the same, and
  // the server has been heard since.
  bool MayBeOutdatedUnseen() const;
  // Whether the server's copy had just been saved when it was last told of, and isn't all here: it
  // may have changed again.
  bool IsBeingSaved();
  // The connector's word on the last download that failed; nothing when none has since last time.
  std::optional<std::string> TakeFetchFailure();
  // False when `give_up` said so first, or the move waits for a server that doesn't answer.
  bool AwaitPendingMove(const std::function<bool()>& give_up);

 private:
  struct ServedVersion {
    bool operator==(const ServedVersion&) const = default;
    long long size;
    std::string tag;
  };
  struct Former {
    std::shared_ptr<ICacheObj> object;
    char mode;
    bool is_unsent;
    long long size = 0;
    std::string mtime = {};
  };
  struct Binding {
    std::mutex object_lock;
    std::shared_ptr<ICacheObj> object;
    char mode = 0;  // 'r' or 'w'.
    bool detached = false;
    unsigned long long object_serial = 0;
    std::optional<Former> former;
    std::atomic<bool> downloads_tell_version = false;

    // Under the update lock.
    std::shared_future<void> pending_move;
    std::unique_ptr<std::string> fetch_failure;
    std::optional<ServedVersion> served;  // What the object's last download was of.
    // When bytes were fetched of a version saved in that moment. The earliest time: a listing has
    // cast doubt on them.
    std::optional<platform::TimePoint> fetched_when_saved;
    UntoldDownloads untold;
    std::optional<RangeSet> fetched;  // All that the object has ever held, unless that is much.
    std::optional<FileVersion> same_so_far;  // A later version, in which all of that stands, too.
    bool saved_again = false;
  };

  // Waits for the object's downloads, so no lock of the node may be held.
  static void DeleteObject(const std::shared_ptr<ICacheObj>& object);
  static AERROR SwitchObject(const std::shared_ptr<ICacheObj>& object, char mode, long long size,
                             IFetch* fetch);
  std::function<void()> ReplaceObject(bool is_same_version, bool under_writers);
  // Now, or when it was `ago`.
  bool IsOfThisMoment(const IProtocol_V2& connector, const std::string& server_time,
                      std::chrono::seconds ago = {}) const;
  bool IsExpectedVersion(const ServedVersion& version, std::optional<long long> confirmed_size);
  // What downloads up to `end` may be of instead of the record's version. The first asks for it.
  std::optional<FileVersion> FindSameSoFar(IProtocol_V2& connector, const std::string& id,
                                           long long end,
                                           const std::shared_ptr<_FS_HANDLE>& handle);
  std::optional<FileVersion> SameSoFar(long long end) const;
  std::string BuildPathForCache();
  bool HoldsOnlyCopy();
  AERROR SwitchModeLocked(char mode);
  AERROR OpenObjectLocked(char mode);
  void Rehash();
  std::shared_ptr<ICacheObj> TakeObjectLocked();
  Binding& binding() const { return binding_.Get(); }

  Lazy<Binding> binding_;
  std::atomic<bool> discard_deferred_ = false;
  std::atomic<bool> content_seen_ = false;
};
