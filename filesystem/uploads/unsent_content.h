// The content of one file for as long as it exists only in the cache: the record that outlives a
// crash, and the copy that outlives an unmount.
//
// Thread-safe. Its lock keeps the record from outliving "modified"; it is taken before the cache's.
#pragma once

#include <atomic>
#include <ctime>
#include <mutex>

#include "common/protocol.h"
#include "filesystem/keep/unsent_record.h"

class FileUpload;
class Transfer;

class UnsentContent {
 public:
  explicit UnsentContent(FileUpload& node) : node_(node) {}

  // Under an UploadHold, after the content was changed.
  void NoteContentChanged() { version_ = NewVersion(); }
  unsigned long long ContentVersion() const { return version_; }  // No two contents share one.
  // A program empties the file. What it held is kept aside, and so is its record; `again`: that has
  // been done before, and what has come since counts no more.
  AERROR EmptyContent(bool again);
  // It has come back, and had this version.
  void NoteContentBack(unsigned long long version);

  // Writes, for a modified file, the record by which the next start finds its content should this
  // process die. Cheap when the record is current. False when the disk refused.
  bool RecordUnsent();
  // The same, and returns when content and record would survive a power cut.
  bool SyncUnsent() { return RecordUnsent() && record_.Sync(); }
  // Before a truncation: after a crash, data that is shorter than its record says counts as
  // damaged.
  void RecordBeforeCut(long long size);
  // After a truncation, and a rename or move of the file or of a folder above it.
  void RefreshUnsentRecord();
  // The content is sent or given up: takes the record and the node's mark "modified" away.
  void Settle();
  // The file is deleted.
  void DropRecord();

  // Before the user gives the upload up. False when this is the only copy, and can't be kept.
  bool KeepIfServerCopyIsCut();

  // The two passes of an unmount; UnsentRescue calls them.
  bool IsWorthKeeping();
  void KeepOutstandingUploads();
  void KeepUnsavedOnUnmount();
  // For an upload that was aborted. When the unmount did that, it finds out, and notes in the keep
  // folder, what the upload has left on the server.
  void SettleCutPut(IProtocol_V2& protocol, const Transfer& transfer, const _FS_FILE_V2& item);

 private:
  static unsigned long long NewVersion() {
    static std::atomic<unsigned long long> last = 0;
    return ++last;
  }
  bool RecordLocked(long long size);
  bool IsServerCopyWhole();
  bool KeepContent(const char* tag, const char* case_reference);

  FileUpload& node_;
  std::mutex lock_;
  tskeep::UnsentRecord record_;
  std::atomic<unsigned long long> version_ = NewVersion();
  std::atomic<unsigned long long> kept_version_ = 0;  // What lies in the keep folder.
  std::atomic<bool> cut_by_unmount_ = false;
};
