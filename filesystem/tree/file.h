// A node of the drive's tree: one file or folder of the server, or a file on its way there.
//
//   File            the tree, listings, remote changes           tree/
//   FileOperation   open, read, write, close, attributes, unlink operations/
//   FileUpload      the jobs and the transfer                    uploads/
//   FileCache       the cached content                           item/, with FileState, FileHandles
//   FileBase        the item record                              item/, with FileSystemOperation
//
// A folder owns its children; a child points back weakly. Every operation may be called from any
// thread. Lock order: a folder's children lock, its children's, the listing lock, a node's update
// lock. None of them is held across a call to the connector or a wait.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "filesystem/operations/file_operation.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/tree/folder_children.h"
#include "filesystem/tree/folder_listing.h"

struct TreeContext;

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

  TreeContext& tree() const { return *tree_; }
  // Only of a folder.
  FolderChildren& children() { return children_.Get(*this); }
  FolderListing& listing() { return listing_.Get(*this); }
  std::recursive_mutex& GetChildLock() { return children().lock(); }

  // ---- The tree (file_tree.cpp) ----

  // Null for the root, and when the folder has gone.
  std::shared_ptr<File> GetParent() const;
  static std::shared_ptr<File> GetRootFile(std::shared_ptr<File> node);  // The topmost above it.
  std::string BuildPath(char separator) override;
  std::string BuildServerId() override;
  std::string BuildParentServerId() override;

  std::shared_ptr<File> GetFileWithNoFetch(const std::string& name) const;
  Nodes SnapshotChildren() const;

  // Gives the child that has the name afterwards: an existing one wins. Null without a name.
  std::shared_ptr<File> AddChild(const _FS_FILE_V2* item);
  // Takes the child out of the tree, whatever it holds; its open handles go on working. With
  // `expected`, only that node. Null when nothing was removed.
  std::shared_ptr<File> RemoveChild(const std::string& name, bool notify,
                                    const File* expected = nullptr);

  // Ends this node and all below it: handles, cached content, children.
  void Clear();
  void CollectFiles(Nodes& files);  // At any depth.
  void CollectModifiedFiles(Nodes& files);
  // After the node has left that path, under its UploadHold: what is kept of unsent content, here
  // and below, is from now on that of the new one.
  void FollowRename(const std::string& old_path);
  bool HasAnyOpened() override;
  // Whether an upload or a deferred move is queued or running: for this file; for one at any depth.
  bool HasPendingUpload();
  bool HasPendingDescendantUpload();

  // For the listing and for NodeMove, which change the tree in several steps under the child lock.
  std::shared_ptr<File> CreateNewFile(_FS_FILE_V2 item);  // It is not entered.
  void SetPlace(const std::shared_ptr<File>& folder, const std::string& name);
  // Takes the id and gives all below it theirs.
  void AdoptServerId(const std::string& id);
  // The id could not be derived when a folder above was renamed: the next listing tells it.
  bool IsIdStale() const { return id_is_stale_; }
  // A rename under way, of it or of a folder above, is about to change its id.
  bool IsIdChanging();
  // Drops what is not to be spared below this node, and adds it to `dropped`. True when the node
  // itself can go; the caller holds its folder's child lock and takes it out.
  bool Prune(Spare spare, Nodes& dropped);
  // These follow every removal from the tree and every addition, with no lock held.
  void Retire(bool notify);
  void NotifyAppeared();
  void NotifyGone(const std::string& path);  // It has another by now.
  // What no listing may take away.
  bool HoldsUnsentWork();

  // The server has the item under another name by now, or no more: the node stays for what is
  // unsent here or below. To list or delete its id would reach the item in its new place. Never set
  // where ids are paths, as those don't move along.
  void SetItemElsewhere(bool elsewhere);
  bool IsItemElsewhere() override;  // Or that of a folder above.

  // While an InplaceWatch runs, listings and look-ups leave the record alone. And a folder stays as
  // long as a delete of what is in it waits for the folder's move.
  bool IsWatchedInPlace() const { return inplace_watches_ > 0; }
  void EndInplaceWatch() { --inplace_watches_; }

  // The nodes of connectors that report changes, by server id. They enter and leave by themselves.
  static std::shared_ptr<File> GetFileFromHash(const std::string& id);
  static void ClearHashForChanges();

  bool CanUpdateData() override;
  bool IsAtRest() override;
  bool IsContentAtRest() override;

  // ---- Folders (file_folder.cpp) ----

  // See FolderListing::Fetch.
  AERROR FetchList(bool force);
  // Finds a child in any case, listing the folder first when that is due (`force_list`: always).
  // FILE_NOT_FOUND when there is none; any other failure is the listing's and means "don't know".
  AERROR GetFile(const std::string& name, bool force_list, std::shared_ptr<File>* child);
  // Makes a folder here and on the server.
  AERROR CreateDirectory(const std::string& name);
  // Give ".", ".." and the children, each with its attributes. For the kernel the root is its own
  // "..".
  AERROR readdir(void* buffer, DirFiller filler) {
    return ReadEntries(buffer, filler, GetParent());
  }
  AERROR readdir_fuse(void* buffer, DirFiller filler);
  // Lists again, in the background.
  AERROR RefreshFolder();
  // SUCCESS when a listing of this moment shows the folder empty, else DIR_NOT_EMPTY or the
  // listing's error. What this drive is still deleting there is waited for, and doesn't count.
  AERROR ConfirmEmpty() override;
  AERROR AskIfEmpty() override;
  void Undelete() override;
  // Before a program is told this file's time, by which it may decide to replace a colleague's
  // version. True when a listing has ended meanwhile, after which the name may be another node's.
  bool AwaitNews();
  // The same for one file that programs have read, however new the listing is.
  void AwaitTrueTime(const std::string& program);
  // Before a name that the server's listings may leave out is taken to be free: asks for it.
  // ALREADY_EXISTS when it is taken, and a child has it then; any other failure means "don't know".
  AERROR CheckUnlistedName(const std::string& name, const Patience& patience);
  // The same for any name.
  AERROR FindUnlisted(const std::string& name, unsigned kind, const Patience& patience = {});
  bool MayBeUnlisted(const std::string& name) const;
  // Makes up for the remote changes that uploads held back, here and in the folders above.
  void RelistIfOwed() override;
  _FS_FILE_V2 ItemToAskFor() override;
  // Deletes it once all of it has been read back, if that must be, and lets nobody wait for that.
  void QueueDeleteForUnlinkedUpload(const UnlinkedPutTarget& left) override;
  // The next upload is a new version of that item, and a delete or rename before it reaches it.
  void TakeOverItem(const _FS_FILE_EXT& replaced);

  // ---- Remote changes, on the folder they happened in (file_changes.cpp) ----

  // The child that was added; null when the item was known, or the notice was ignored or put off.
  std::shared_ptr<File> Added(const _FS_FILE_V2* item);
  // Either of `id` and `name` may be null. FILE_NOT_FOUND when no child is meant.
  AERROR Removed(const char* id, const char* name);
  // These two are for the item itself.
  void Changed(const _FS_FILE_V2* item);
  void Refresh();

 private:
  // file_tree.cpp
  std::shared_ptr<FileUpload> GetParentNode() override { return GetParent(); }
  std::shared_ptr<FileOperation> FindSiblingByName(const std::string& name) override;
  void RemoveSelf() override;
  void ServerIdChanged(const std::string& old_id, const std::string& new_id) override;
  void Register();
  void Unregister();

  // file_folder.cpp
  AERROR ReadEntries(void* buffer, DirFiller filler, const std::shared_ptr<File>& above);
  void OweRelist() override { listing().Owe(); }
  void BeginChildUpload() override { listing().BeginUpload(); }
  void EndChildUpload() override;

  // file_changes.cpp
  void InsertDeferredReplacement(const _FS_FILE_V2& item) override;
  void OweRelistForDeferredDetachUpload() override;
  std::shared_ptr<File> FindChildById(const std::string& id);
  bool ContradictsOwnChange(const _FS_FILE_V2& item);
  void AskServerInstead();
  bool IsEchoOrPending(const _FS_FILE_V2& item);
  bool DetachSameIdElsewhere(const _FS_FILE_V2& item);
  void UpdateFromNotice(const _FS_FILE_V2& item);
  std::shared_ptr<File> AddFromNotice(const _FS_FILE_V2& item);
  AERROR RemoveOnNotice(const std::shared_ptr<File>& child, const std::string& id);
  void OweRelistForUploadingChild(const char* why, const std::string& path, const std::string& id,
                                  const char* state);

  // file_upload_hooks.cpp
  bool TakeOverPut(const UnlinkedPutTarget& former) override;
  void PostponeLeftoverDelete(UnlinkedPutTarget target);
  DeleteGuard FollowingThisFolder(DeleteGuard guard, const _FS_FILE_V2& item,
                                  const std::string& name) override;
  bool FollowFolderMove(const std::string& path,
                        std::function<void(const PathOpChain::Entry& place)> go_on);
  void WatchForLateWrites() override;

  const std::shared_ptr<TreeContext> tree_;
  std::weak_ptr<File> parent_;  // Under the update lock.
  std::atomic<bool> id_is_stale_ = false;
  std::atomic<bool> item_is_elsewhere_ = false;
  std::atomic<int> inplace_watches_ = 0;
  Lazy<FolderChildren> children_;
  Lazy<FolderListing> listing_;
};
