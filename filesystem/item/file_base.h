// The lowest layer of a node: its item record, and the merging of what the server says of it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "common/protocol.h"
#include "filesystem/base/file_version.h"
#include "filesystem/base/server_traits.h"
#include "filesystem/item/file_system_operation.h"
#include "filesystem/item/stored_item.h"
#include "platform/clock.h"
#include "platform/export.h"

// The update lock guards the record. It is the innermost lock of a node: while it is held, don't
// call the cache, the connector or the sink, and don't build a path.
class FileBase : public INotifier, public FileSystemOperation {
 public:
  // A null `item` makes the connector's root. Throws ACCESS_VIOLATION without a connector.
  FileBase(IFileSystemInternal* file_system, IFSConfig* config,
           const std::shared_ptr<IProtocol_V2>& connector, ServerTraits server,
           const _FS_FILE_V2* item);

  // Null when the drive is going away.
  std::shared_ptr<IProtocol_V2> GetProtocol() const { return connector_.lock(); }
  const ServerTraits& server() const { return server_; }

  _FS_FILE_EXT SnapshotData() const;
  std::string SnapshotId() const;
  std::string SnapshotFilename() const;
  std::string SnapshotParentId() const;
  bool HasServerId() const;
  long long Size() const;
  unsigned Attributes() const;
  bool IsFolder() const { return is_folder_; }
  bool IsRoot() const { return Attributes() & kAttrRoot; }
  bool IsOfflineOnly() const { return Attributes() & kAttrOfflineOnly; }

  // Run the function under the update lock and hand on its result. The id is changed by
  // SetServerId, the name only by the tree.
  template <class Reader>
  auto ReadData(Reader&& read) const {
    std::lock_guard lock(update_lock_);
    return record_.Read(read);
  }
  template <class Editor>
  auto EditData(Editor&& edit) {
    std::lock_guard lock(update_lock_);
    changed_at_ = platform::Now();
    return edit(Record());
  }
  // Has the record take little room until its next change. Not under the update lock.
  void FoldRecord();
  void SetServerId(const std::string& id);
  std::recursive_mutex& GetUpdateLock() const { return update_lock_; }

  // When the record last came from the server.
  platform::TimePoint LastUpdateTime() const;
  // Whether it is older than `fetch_file_info`, or has only a listing's rounded time.
  bool IsRecordOld();
  // The server has another version than the record tells of: whoever needs the file asks.
  void DistrustRecord();
  // Whether the server is known to leave its time alone when it renames it or moves it.
  bool MovesKeepTimes(bool to_other_folder = false) const;
  // The server is about to give the file this time, or has done so unheard, and leaves it the same
  // version. Without a text it chooses one, as after a move that copies.
  void ExpectNewTime(const std::string& time = {});
  void ForgetExpectedTime();
  bool IsNewTimeExpected() const;
  // Whether the node was made, merged or edited at or after that time.
  bool ChangedSince(platform::TimePoint time) const;

  // Whether the server's record tells of other content than the node has.
  bool DiffersFrom(const _FS_FILE_V2& listed) const;
  // Size and time. Where listings round times, a listing's: only those can be compared.
  std::pair<long long, std::string> ServerVersion() const;
  // The one that the server has told of last; with a second time while that is expected.
  std::vector<FileVersion> KnownVersions() const;
  // Whether an answer tells of another.
  bool IsOtherVersion(const _FS_FILE_V2& answer) const { return IsOther(answer, false); }
  // The same for a listing's record, whose time may be rounded.
  bool IsListedAsOther(const _FS_FILE_V2& listed) const { return IsOther(listed, true); }
  // When this drive last made, uploaded, renamed or moved the item.
  platform::TimePoint LastOwnChange() const;

  // Merges a record from the server, unless (without `force`) local work is under way. A file whose
  // content has changed loses its cached content; `reinitialize` re-keys one that has not. The node
  // keeps its place: its parent, and its name but for the case.
  void Update(const _FS_FILE_V2* listed, bool force, bool reinitialize);
  // The same for an answer that was asked for at `asked`: it is dropped when it may be stale.
  void UpdateUnlessChangedSince(const _FS_FILE_V2& listed, platform::TimePoint asked);
  // The same for a record of a listing, whose time may be rounded.
  void UpdateFromListing(const _FS_FILE_V2& listed, platform::TimePoint asked);
  // For a file that a program holds open for writing, which is not merged: the program sees by the
  // time that saving would replace somebody else's version. It still has the content it opened.
  void ShowTimeOfOtherVersion(const _FS_FILE_V2& reported);
  // Merges the server's answer to an upload that began under this name and parent id. True when the
  // node was renamed or moved meanwhile; it then keeps its own id.
  bool UpdateAfterUpload(const _FS_FILE_V2* uploaded, const std::string& name,
                         const std::string& parent);
  // Takes over the context and the times of the server's answer to a rename or move. An answer
  // that tells of somebody else's version only makes the record old.
  void UpdateAfterMove(const _FS_FILE_V2& moved, bool to_other_folder = false);

  // The ids by which the connector is to be asked. Where ids are paths there is one even for a file
  // that was never uploaded.
  virtual std::string BuildServerId() { return SnapshotId(); }
  virtual std::string BuildParentServerId() { return SnapshotParentId(); }

  // These four are asked under the update lock: they read atomics only.
  virtual bool CanUpdateData() = 0;
  virtual bool IsAtRest() = 0;         // The same, but for write handles that have changed nothing.
  virtual bool IsContentAtRest() = 0;  // The same, but for times that are on their way.
  virtual bool IsModified() = 0;

  // Re-keys the cached content (`keep`) or discards it.
  virtual void ReinitializeCache(bool keep) = 0;
  // Has an empty object take the place of the cached content. The function that this returns
  // deletes the old one, which waits for its downloads.
  virtual std::function<void()> ReplaceContent(bool is_same_version) = 0;

  bool GetLocalCreated() const { return local_created_; }
  void SetLocalCreated(bool created) { local_created_ = created; }

  // A server's time text as the record keeps it, and a time as the server wants it.
  std::string ServerToLocalTime(const std::string& text) const;
  std::string LocalToServerTime(time_t time) const;
  bool StatTimesAreLocal() const { return server().has_true_times; }
  static time_t RFC3339ToStatTime(const std::string& text, bool local);

  // Tells the kernel side; nothing is thrown.
  void DO_NOTIFY(NOTIFYEVENT event, const std::string& path);
  void UpdateFreeSpace() { DO_NOTIFY(NE_FREESPACE, ""); }

 protected:
  // Called under the update lock, after the change.
  virtual void ServerIdChanged(const std::string& /*old_id*/, const std::string& /*new_id*/) {}

  void NoteOwnChange();
  // Waits until the cached content is of the version that the record tells of. Once a writer has
  // been counted that stays so: only a look-up's answer is merged then, under the lock of changes.
  void AwaitMerges() const;
  bool IsMerging() const { return merges_ != 0; }
  // Whether a look-up tells of the version that the record has, which then counts as new.
  // `had_content`: bytes were cached before the question, under the record as it was.
  bool ConfirmRecord(const _FS_FILE_V2& found, platform::TimePoint asked, bool had_content);
  // The time of our own upload may only be assumed, and a second off. Takes that of a look-up then.
  void CorrectUploadTime(const _FS_FILE_V2& found);
  // These two under the update lock. A move may have taken somebody else's version along, which the
  // next upload is not to replace.
  void TakeContextLocked(const _FS_FILE_V2& moved);
  // Takes those times that the server's record tells.
  void TakeTimesLocked(const _FS_FILE_V2& reported);

 private:
  struct Merge;

  _FS_FILE_EXT& Record() const { return record_.Unfold(); }  // Under the update lock.
  bool ListsRoundedTimes() const { return !is_folder_ && server_.lists_rounded_times; }
  bool IsOther(const _FS_FILE_V2& reported, bool is_listed) const;
  FileVersion VersionOf(const _FS_FILE_EXT& data) const;  // Under the update lock.
  void TakeExpectedTimeLocked(const _FS_FILE_V2& reported);
  Merge MergeLocked(const _FS_FILE_V2& listed);
  void FinishMerge(const Merge& merge, bool reinitialize);  // Owed after each MergeLocked.
  void TakeRecordLocked(const _FS_FILE_V2& reported);

  const std::weak_ptr<IProtocol_V2> connector_;
  const ServerTraits server_;
  const bool is_folder_;
  std::atomic<bool> local_created_ = false;
  std::atomic<int> merges_ = 0;  // That have changed the record, not yet the content.

  // Under the update lock.
  bool time_is_rounded_ = false;
  bool shows_former_time_ = false;  // Of another version, which was saved in the same minute.
  // No look-up has told of its time since, so it may be a second off where that is assumed.
  // ServerPlaces can't tell: it lets go of what has landed after some minutes.
  bool is_upload_unconfirmed_ = false;
  std::unique_ptr<const std::string> expected_time_;
  mutable std::recursive_mutex update_lock_;
  mutable StoredItem record_;
  platform::TimePoint updated_at_;
  platform::TimePoint changed_at_;
  platform::TimePoint own_change_at_ = platform::TimePoint::min();
};

// Has `hook` told, outside all locks, of each file whose content has changed on the server; the
// path begins with a slash. One for the process; null removes it.
using RemoteContentChangeHook = void (*)(void* context, IFileSystemInternal* file_system,
                                         const std::string& path);
TS_VISIBLE void SetRemoteContentChangeHook(RemoteContentChangeHook hook, void* context);
