// What the uploads of one file leave on the server when it is deleted or renamed meanwhile, and who
// is to delete that. Thread-safe, under the job lock of the node.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "filesystem/serverops/path_op_chain.h"

class FileUpload;
class Transfer;

// What one upload wrote: enough to delete it.
struct UnlinkedPutTarget {
  _FS_FILE_V2 item;  // Its id is the object to delete.
  std::string name;
  std::string parent;
  AERROR result = AERROR::SUCCESS;
  bool from_rename = false;  // The file lives on under another name; else it was deleted.
  bool in_doubt = false;     // It may be somebody else's by now, and has yet to be read back.
  bool is_former = false;    // The user has saved the file again since.
  Spared spared = Spared::kOthersWork;
  std::weak_ptr<FileUpload> folder;
  PathOpChain::Entry place;  // The upload's place among the server operations, while it has one.
};

class PutLeftovers {
 public:
  explicit PutLeftovers(FileUpload& node) : node_(node) {}

  // These two take no lock.
  bool IsUnlinked() const { return unlinked_; }
  bool HasEverBegunPut() const { return ever_begun_put_; }

  // ---- For the unlink ----

  // The end of the upload that runs, if one does, deletes what that writes, and the file is marked
  // unlinked. Answers where it writes, or nothing: after a rename the file may stand for another
  // item, which is to be deleted besides. Where `next` has taken its place, that goes up over it.
  std::string TakeServerDeleteDebt(std::shared_ptr<FileUpload> next = {});
  std::shared_ptr<FileUpload> Next();
  void MarkUnlinked() { unlinked_ = true; }
  void UnmarkUnlinked();
  // Deletes what failed uploads, and uploads under earlier names, have left.
  void DeleteLeftovers();

  // ---- For a new file whose first upload has failed ----

  // Its content is given up or kept elsewhere. `only_part`: if all of it has arrived, it may stay.
  void DeleteFailedPut(bool only_part);
  // It has another name now, and the old one is to be free.
  void AbandonFailedPut();
  std::unique_ptr<UnlinkedPutTarget> TakeFailedPut();  // Null when it has left nothing.
  // This file is to go up over what that of the replaced one has left.
  void TakeOverFailedPut(PutLeftovers& replaced) { TakeOverFailedPut(replaced.TakeFailedPut()); }
  void TakeOverFailedPut(std::unique_ptr<UnlinkedPutTarget> leftover);

  // ---- For the upload ----

  // Around each attempt. False when the file is deleted, and nothing may be sent.
  bool BeginPut();
  void SettlePut(const Transfer& transfer, const _FS_FILE_V2& item, AERROR result);
  // It has landed under a name that the file has left. That copy goes when a later one has landed,
  // unless the server moves it first. That delete stands in line from now on: a listing would bring
  // the old name back, and where ids last the next file of the name would become that item.
  void KeepAbandonedPut(const Transfer& transfer, const _FS_FILE_V2& item);
  void ForgetAbandonedPut(const std::string& id);
  void DeleteAbandonedPuts();
  // The failure of a deleted file's upload is nobody's concern.
  AERROR EndUploadResultOf(AERROR result);
  // In the step in which the upload stops counting as running.
  void ForgetSettledPutLocked() { settled_put_.reset(); }

 private:
  void Delete(const UnlinkedPutTarget& leftover);
  void EndPutOfUnlinked(const UnlinkedPutTarget& written, const std::shared_ptr<FileUpload>& next);
  UnlinkedPutTarget TargetOf(const Transfer& transfer, const _FS_FILE_V2& item, AERROR result);

  FileUpload& node_;
  std::atomic<bool> unlinked_ = false;
  std::atomic<bool> ever_begun_put_ = false;
  bool delete_owed_ = false;          // The end of the running PUT must delete what it wrote.
  std::shared_ptr<FileUpload> next_;  // Which has taken this file's place.
  std::unique_ptr<UnlinkedPutTarget> settled_put_;  // The running upload's PUT has ended.
  std::unique_ptr<UnlinkedPutTarget> failed_put_leftover_;
  std::vector<UnlinkedPutTarget> abandoned_puts_;
};
