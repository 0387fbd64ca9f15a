// A node of the drive's tree: one file or folder of the server, or a file on its way there.
//
//   File            the tree, listings, remote changes       (rename and move: NodeMove)
//   FileOperation   open, read, write, close, attributes, unlink
//   FileUpload      the job queue and the transfer        (with FileState and FileHandles)
//   FileCache       the cached content
//   FileBase        the item record                       (with FileSystemOperation)
//
// A folder owns its children; a child points back weakly. Every operation may be called from any
// thread. Lock order: a folder's children lock, its children's, the listing lock, a node's update
// lock. None of them is held across a call to the connector or a wait.
#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "filesystem/operations/file_operation.h"

class FindFiles;
class NodeMove;
struct TreeContext;
enum class ListingReason;

class File final : public FileOperation {
  struct Passkey {};

 public:
  using Nodes = std::vector<std::shared_ptr<File>>;

  // The only way a node is made. It is not entered among the children of `parent`.
  static std::shared_ptr<File> CreateFile(const std::shared_ptr<IProtocol_V2>& connector,
                                          IFileSystemInternal* file_system, IFSConfig* config,
                                          const _FS_FILE_V2* item, std::weak_ptr<File> parent);
  File(Passkey, const std::shared_ptr<IProtocol_V2>& connector, IFileSystemInternal* file_system,
       IFSConfig* config, const _FS_FILE_V2* item, const std::shared_ptr<File>& parent);
  ~File() override;

  std::shared_ptr<File> Self() { return std::static_pointer_cast<File>(GetSelf()); }

  // ---- The tree (file_tree.cpp) ----

  // Null for the root, and when the folder has gone.
  std::shared_ptr<File> GetParent() const;
  std::string BuildPath(char separator) override;
  std::string BuildLocalPath(char separator) override;
  std::string BuildOriginPath() override;
  std::string BuildServerId() override;
  std::string BuildParentServerId() override;

  // Finds a child in any case, listing the folder first when that is due (`force_list`: always).
  // FILE_NOT_FOUND when there is none; any other failure is the listing's and means "don't know".
  AERROR GetFile(const std::string& name, bool force_list, std::shared_ptr<File>* child);
  std::shared_ptr<File> GetFileWithNoFetch(const std::string& name) const;
  Nodes SnapshotChildren() const;

  // Both give the child that has the name afterwards: an existing one wins. Null without a name.
  // AddChild is for an item of the server, CreateChild for a new file, whose upload then waits for
  // the server operations pending on its path.
  std::shared_ptr<File> AddChild(const _FS_FILE_V2* item);
  std::shared_ptr<File> CreateChild(const _FS_FILE_V2* item);
  // Makes a folder here and on the server.
  AERROR CreateDirectory(const std::string& name);
  // Takes the child out of the tree, whatever it holds; its open handles go on working. With
  // `expected`, only that node. Null when nothing was removed.
  std::shared_ptr<File> RemoveChild(const std::string& name, bool notify,
                                    const File* expected = nullptr);

  // Ends this node and all below it: handles, cached content, children.
  void Clear();
  void CollectModifiedFiles(Nodes& files);
  bool HasAnyOpened() override;
  // Whether an upload or a deferred move is queued or running for a file at any depth.
  bool HasPendingDescendantUpload();

  // Recursive. Who holds it sees no child come or go.
  std::recursive_mutex& GetChildLock() const { return children_lock_; }
  // A watched key's epoch rises whenever a child takes that name. Keys are NameKey()s.
  unsigned long long WatchNameEpoch(const std::string& key);
  unsigned long long NameEpoch(const std::string& key) const;

  // The nodes of connectors that report changes, by server id. They enter and leave by themselves.
  static std::shared_ptr<File> GetFileFromHash(const std::string& id);
  static void ClearHashForChanges();

  bool CanUpdateData() override;
  bool IsAtRest() override;
  AERROR ChangeNotify(NOTIFYEVENT event, std::string path) override;

  // ---- Listing (file_listing.cpp) ----

  // Makes sure that the folder is listed, waiting for that interruptibly, and lists it again when
  // that is due. Only a folder that was never listed, or `force`, gives the listing's error.
  AERROR FetchList(bool force);
  // Gives ".", ".." and the children, each with its attributes.
  AERROR readdir(void* buffer, DirFiller filler);
  // Lists again, in the background.
  AERROR RefreshFolder();
  // SUCCESS when a listing of this moment shows the folder empty, else DIR_NOT_EMPTY or the
  // listing's error. What this drive is still deleting there is waited for, and doesn't count.
  AERROR ConfirmEmpty();
  // Before a name is taken to be free: gives a listing that is under way a moment to end.
  void AwaitRunningListing();
  // The same, for a name that the server's listings may leave out: asks for it. ALREADY_EXISTS
  // when it is taken, and a child has it from then on; any other failure means "don't know".
  AERROR CheckUnlistedName(const std::string& name);
  // Whether the server has an item of just this name that can't be shown beside a child.
  bool HasHiddenTwin(const std::string& name) const;
  // Where ids are paths, a rename returns before the server has made it, and its program goes on as
  // if the old name were free. So whatever would overwrite or delete that name asks here first: it
  // waits for such a rename, and is refused (ACCESS_DENIED) when one has failed and no program has
  // read the folder since: until then nobody knows that the file is still there.
  AERROR AwaitRenamesFrom(const std::string& name);
  // Starts a listing that nobody waits for yet. False when the folder needs none.
  bool ListAheadOfWalk();

  // Makes up for the remote changes that uploads held back, here and in the folders above.
  void RelistIfOwed() override;

  // ---- Remote changes, on the folder they happened in (file_changes.cpp) ----

  // The child that was added; null when the item was known, or the notice was ignored or put off.
  std::shared_ptr<File> Added(const _FS_FILE_V2* item);
  // Either of `id` and `name` may be null. FILE_NOT_FOUND when no child is meant.
  AERROR Removed(const char* id, const char* name);
  // These two are for the item itself.
  void Changed(const _FS_FILE_V2* item);
  void Refresh();

 private:
  friend class FindFiles;
  friend class InplaceWatch;
  friend class NodeMove;

  using Children = std::map<std::string, std::shared_ptr<File>>;  // By NameKey.
  // What stays when the server's copies are dropped from the tree.
  enum class Spare { kUnsent, kUnsentAndOpen };

  // file_tree.cpp
  std::shared_ptr<FileUpload> GetParentNode() override { return GetParent(); }
  std::shared_ptr<FileOperation> FindSiblingByName(const std::string& name) override;
  void RemoveSelf() override;
  void ServerIdChanged(const std::string& old_id, const std::string& new_id) override;
  void Unregister();
  // Takes the id and gives all below it theirs.
  void AdoptServerId(const std::string& id);
  std::shared_ptr<File> CreateNewFile(_FS_FILE_V2 item);
  void CollectFiles(Nodes& files);
  bool HasPendingUpload();
  // The next upload waits for the server operations that are now pending on the node's path.
  void WaitForServerBeforeUpload(const char* tag, const std::string& what);

  // These three under the children lock. The first two give the node that had the key.
  std::shared_ptr<File> PutChildLocked(const std::string& key, std::shared_ptr<File> child);
  std::shared_ptr<File> TakeChildLocked(const std::string& key);
  // Keeps the running listing, whose answer may be older, away from this name or id.
  void NoteChangeLocked(const std::string& key_or_id);

  bool HoldsUnsentWork();
  // Drops what is not to be spared below this node, and adds it to `dropped`. True when the node
  // itself can go; the caller holds its folder's children lock and takes it out.
  bool Prune(Spare spare, Nodes& dropped);
  void PruneChildren(Spare spare, Nodes& dropped);
  // Follows every removal from the tree, with no lock held.
  void Retire(bool notify);
  void NotifyAppeared();

  // file_listing.cpp. `lock` holds the listing lock.
  std::shared_ptr<FindFiles> StartListing(std::unique_lock<std::mutex>& lock, ListingReason reason);
  bool AwaitListing(std::unique_lock<std::mutex>& lock, std::shared_ptr<FindFiles> job,
                    std::chrono::milliseconds limit);
  void RelistIfDue(std::unique_lock<std::mutex>& lock);
  void EndListing(AERROR result);
  void OweRelist() override;
  void BeginQueuedRename(const std::string& old_key);
  void EndQueuedRename(const std::string& old_key, bool file_stayed);
  void ForgetRefusedRename(const std::string& old_key);
  void ForgetListing();  // The next look into the folder waits for a new one.
  void BeginChildUpload() override;
  void EndChildUpload() override;
  bool IsUploadRunningInside() const;

  // file_changes.cpp
  void InsertDeferredReplacement(const _FS_FILE_V2& item) override;
  void OweRelistForDeferredDetachUpload() override;
  std::shared_ptr<File> FindChildById(const std::string& id);
  void NoteVacated(const std::string& name);
  bool ContradictsOwnChange(const _FS_FILE_V2& item);
  void AskServerInstead();
  bool IsEchoOrPending(const _FS_FILE_V2& item);
  void DetachSameIdElsewhere(const _FS_FILE_V2& item);
  void UpdateFromNotice(const _FS_FILE_V2& item);
  std::shared_ptr<File> AddFromNotice(const _FS_FILE_V2& item);
  AERROR RemoveOnNotice(const std::shared_ptr<File>& child, const std::string& id);
  void OweRelistForUploadingChild(const char* why, const std::string& path, const std::string& id,
                                  const char* state);

  // file_upload_hooks.cpp
  void QueueDeleteForUnlinkedUpload(const UnlinkedPutTarget& target) override;
  void WatchAfterInplaceFailure(const std::string& parent_id, const std::string& name,
                                long long uploaded_size, long long failed_size) override;

  const std::shared_ptr<TreeContext> tree_;
  std::weak_ptr<File> parent_;  // Under the update lock.
  // The id could not be derived when a folder above was renamed: the next listing tells it.
  std::atomic<bool> id_is_stale_ = false;
  // While set, listings leave the record alone.
  std::atomic<bool> inplace_watch_ = false;

  mutable std::recursive_mutex children_lock_;
  Children children_;
  std::map<std::string, unsigned long long> name_epochs_;

  struct Listing;
  const std::unique_ptr<Listing> listing_;  // Null for a file.
};
