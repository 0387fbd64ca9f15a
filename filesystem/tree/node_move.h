// One rename or move of a node, here and on the server, with the uploads that it gets in the way
// of.
//
// The tree changes only when the server has agreed, or is sure to be told in order later. So a
// failure leaves both the node and the one that it would have replaced as they were; at worst the
// latter stays beside its name, and the user is told (ReplaceOnServer).
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "filesystem/tree/file.h"
#include "filesystem/tree/move_plan.h"

// What the drive shows under a name when a program asks to put another item there. The program can
// mean to replace nothing else: what turns up later, while the rename waits, is somebody else's.
class ShownItem {
 public:
  ShownItem() = default;  // None.
  explicit ShownItem(std::shared_ptr<File> item)
      : item_(std::move(item)), version_(item_ ? item_->ShownVersion() : 0) {}

  bool Is(const std::shared_ptr<File>& found) const {
    return found == item_ && (!found || found->ShownVersion() == version_);
  }

 private:
  std::shared_ptr<File> item_;
  unsigned version_ = 0;
};

class NodeMove {
 public:
  // Puts `node` into `folder` as `name`. `replaced`, unless null, is the other node of the same
  // kind that has this name now. Run it once, under an UploadWaitBudget.
  NodeMove(std::shared_ptr<File> node, std::shared_ptr<File> folder, std::string name,
           std::shared_ptr<File> replaced, ShownItem shown, std::string process);

  // Besides the server's answers: ACCESS_DENIED when uploads below a folder don't end,
  // SHARING_VIOLATION when one of the two files' doesn't, DIR_NOT_EMPTY for a replaced folder,
  // ALREADY_EXISTS when `replaced` is not what was shown, or the server has what somebody else has
  // saved.
  AERROR Run();
  // It has failed before anything was sent, as the server has what somebody else has saved.
  bool has_spared_others_work() const { return has_spared_others_work_; }
  const std::string& why() const { return why_; }  // It has failed, as the user was told.

 private:
  using Route = MovePlan::Route;

  // The row that the user is shown for a file's upload, under the path from before.
  struct UploadRow {
    explicit UploadRow(std::shared_ptr<File> node)
        : file(std::move(node)), path(file->BuildPath('/')) {}
    void End() const { file->EndUpload(UPLOAD_TYPE::kAsync, AERROR::SUCCESS, path); }

    std::shared_ptr<File> file;
    std::string path;
    bool dropped = false;  // Its queued upload was taken back.
    bool running = false;  // Its upload goes on.
    bool is_heard_out = false;
  };

  // What the end of a queued move must know, as this object has gone by then.
  struct QueuedMove {
    std::string old_name, name, source_id, target_id;
  };

  // node_move.cpp
  AERROR RenameFile();
  AERROR RenameHeldFile(UploadRow& row, bool* upload_due);
  static void EndUpload(UploadRow& row);
  void SettleReplaced(UploadRow& target);
  AERROR Decide(UploadRow& row, const std::optional<UploadRow>& target, MovePlan* plan);
  void FollowNewSpelling();
  MoveFacts GatherFacts(const UploadRow& row, const std::optional<UploadRow>& target);
  AERROR LookForUnseen(MoveFacts* facts);
  void LogUploadsInTheWay(const MoveFacts& facts, const std::optional<MovePlan>& plan);
  AERROR CarryOut(const MovePlan& plan, const UploadRow& row);
  bool IsUploadDue(const MovePlan& plan, const UploadRow& row) const;
  void MarkToSend();
  AERROR CheckOthersWork(Route route);
  AERROR Follow(const MovePlan& plan);
  void QueueServerMove();
  static void EndQueuedMove(File& folder, const std::shared_ptr<File>& node, const QueuedMove& move,
                            const MoveOutcome& outcome);
  // It is to stay, and to get the content by an upload.
  bool KeepsReplacedItem() const;
  void Relink();
  void RetireReplaced();
  static void ShowUploadUnderNewName(const UploadRow& row, bool upload_due);
  void StartUpload();

  // node_move_folder.cpp
  AERROR RenameFolder();
  bool AwaitFreeTarget();
  std::vector<UploadRow> EndUploadsBelow();
  bool AwaitAllBelow(const std::string& id);
  AERROR MoveDrainedFolder();
  void RenewSubtree();
  void FollowCopies();
  static void ListStaleIds(File& folder);
  void AwaitOldFolderGone(const std::string& old_id);

  // node_move_server.cpp
  AERROR MoveOnServer(const MovePlan& plan = {});
  AERROR Refuse(File& file, AERROR result, const std::string& why);
  AERROR ReplaceOnServer(_FS_FILE_V2& item, std::string* message);
  AERROR CallMove(_FS_FILE_V2& item, bool changes_folder, std::string* message,
                  const Patience& patience = {});
  bool HasMoveChangedTime();
  void RestoreTimes(_FS_FILE_V2& moved);
  _FS_FILE_V2 ItemUnderNewName() const;
  std::string TargetPath() const;

  bool IsOnServer() const { return !node_->IsOfflineOnly() && node_->HasServerId(); }
  bool ChangesFolder() const { return folder_ != old_folder_; }
  bool ReplacesServerItem() const;
  // Whether that, or what an upload has left there, has to step aside first.
  bool MustMakeRoom() const;
  // Else what the server has there is somebody else's, and is to stay.
  bool MayReplaceOnServer() const;
  const char* Operation() const { return ChangesFolder() ? "MoveFile" : "RenameFile"; }

  const std::shared_ptr<File> node_;
  const std::shared_ptr<File> old_folder_;
  const std::shared_ptr<File> folder_;
  const std::shared_ptr<File> replaced_;
  const ShownItem shown_;
  const std::shared_ptr<IProtocol_V2> connector_;
  const ServerTraits server_;
  const std::string mount_point_;
  const std::string old_name_;
  bool has_spared_others_work_ = false;
  bool is_replaced_in_doubt_ = false;  // What the server has of it may be somebody else's.
  std::string why_;
  std::string name_;
  std::string server_name_;  // The same as the server spells it.
  const std::string process_;
};
