// The lowest layer of a node: its item record, and the merging of what the server says of it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "common/protocol.h"
#include "filesystem/item/file_system_operation.h"
#include "filesystem/item/stored_item.h"
#include "platform/clock.h"
#include "platform/export.h"

// The update lock guards the record. It is the innermost lock of a node: while it is held, don't
// call the cache, the connector or the sink, and don't build a path.
class FileBase : public FileSystemOperation {
 public:
  // A null `item` makes the connector's root. Throws ACCESS_VIOLATION without a connector.
  FileBase(IFileSystemInternal* file_system, IFSConfig* config,
           const std::shared_ptr<IProtocol_V2>& connector, ServerTraits server,
           const _FS_FILE_V2* item);

  // Null when the drive is going away.
  std::shared_ptr<IProtocol_V2> GetProtocol() const { return connector_.lock(); }
  const ServerTraits& server() const { return record_.server(); }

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
  // Whether the server was out of reach since then, so that somebody may have saved the file
  // unseen.
  bool MayHaveMissedSave() const;
  // Whether it is older than `fetch_file_info`, or has only a listing's rounded time.
  bool IsRecordOld();
  // The server has another version than the record tells of: whoever needs the file asks.
  void DistrustRecord();
  // Whether the server is known to leave its time alone when it renames it or moves it.
  bool MovesKeepTimes(bool to_other_folder = false) const;
  // Whether the node was made, merged or edited at or after that time.
  bool ChangedSince(platform::TimePoint time) const;

  // KnownVersion explains these.
  bool IsListedAsOther(const _FS_FILE_V2& listed) const {
    return ReadData([&](const KnownVersion& known) { return known.IsListedAsOther(listed); });
  }
  bool DiffersFrom(const _FS_FILE_V2& reported) const {
    return ReadData([&](const KnownVersion& known) { return known.DiffersFrom(reported); });
  }
  std::vector<FileVersion> KnownVersions() const { return ReadData(&KnownVersion::Versions); }
  std::pair<long long, std::string> ServerVersion() const {
    return ReadData(&KnownVersion::AsListed);
  }
  bool IsNewTimeExpected() const { return ReadData(&KnownVersion::IsTimeExpected); }
  void ExpectNewTime(const std::string& time = {});
  void ForgetExpectedTime();

  // When this drive last made, uploaded, renamed or moved the item.
  platform::TimePoint LastOwnChange() const;

  // Merges a record from the server, unless (without `force`) local work is under way. A file whose
  // content has changed loses its cached content. The node keeps its place: its parent, and its
  // name but for the case.
  void Update(const _FS_FILE_V2& listed, bool force);
  // The same for a record that was asked for at `asked`: it is dropped when it may be stale.
  // `is_listed`: its time may be rounded.
  void UpdateUnlessChangedSince(const _FS_FILE_V2& reported, platform::TimePoint asked,
                                bool is_listed = false);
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

  bool StatTimesAreLocal() const { return server().has_true_times; }
  // The time that programs see for a record's text. `local`, as StatTimesAreLocal() tells: the
  // instant that the text names. Else its digits are a wall clock's, whatever zone it names.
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
  // Whether the minute of that time was over on the server when it was asked.
  bool IsMinuteOver(const _FS_FILE_V2& found, platform::TimePoint asked) const;

 private:
  struct Merge;

  KnownVersion& Record() const { return record_.Unfold(); }  // Under the update lock.
  Merge MergeLocked(const _FS_FILE_V2& reported, bool is_listed = false);
  void FinishMerge(const Merge& merge);  // Owed after each MergeLocked.

  const std::weak_ptr<IProtocol_V2> connector_;
  const bool is_folder_;
  std::atomic<bool> local_created_ = false;
  std::atomic<int> merges_ = 0;  // That have changed the record, not yet the content.

  // Under the update lock.
  mutable std::recursive_mutex update_lock_;
  mutable StoredItem record_;
  platform::TimePoint updated_at_;
  platform::TimePoint changed_at_;
  platform::TimePoint own_change_at_ = platform::TimePoint::min();
  platform::TimePoint told_since_;  // The server has told of this version, as far as listings show.
};

// Has `hook` told, outside all locks, of each file whose content has changed on the server; the
// path begins with a slash. One for the process; null removes it.
using RemoteContentChangeHook = void (*)(void* context, IFileSystemInternal* file_system,
                                         const std::string& path);
TS_VISIBLE void SetRemoteContentChangeHook(RemoteContentChangeHook hook, void* context);
