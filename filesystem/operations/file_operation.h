// The layer of a node that does what programs ask of one file: open, read, write, close, truncate,
// set times, delete; and what the user asks about its failed upload.
//
// Every operation may be called on any thread, several at once.
#pragma once

#include <sys/stat.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "common/range_set.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/uploads/file_upload.h"

class OpenLookup;

class FileOperation : public FileUpload {
 public:
  using FileUpload::FileUpload;

  // Empty while the node is being destroyed.
  std::shared_ptr<FileOperation> GetSelf() override { return Of(weak_from_this().lock()); }

  // ---- file_open.cpp, file_close.cpp ----

  // `mode` is 'r' or 'w'. The handle goes back through Cleanup.
  AERROR Open(char mode, const std::string& process, std::shared_ptr<_FS_HANDLE_EXT>& handle);
  // An open for reading may have asked the server about the file without waiting for the answer.
  // Call this before the file's attributes or kept pages are handed to a program. False when there
  // is none, also not to a second question.
  bool AwaitOpenLookup();
  // Whether that answer is still to come for this handle, or is a refusal.
  bool IsOpenLookupPending(const _FS_HANDLE_EXT& handle);
  // A program closes a descriptor: from now on its content survives the death of this process.
  // With `may_upload`, a drive that uploads synchronously does so now and answers the result.
  AERROR Flush(_FS_HANDLE_EXT* handle, bool may_upload);
  // The same for an fsync, after which the content also survives a power cut.
  AERROR Sync(_FS_HANDLE_EXT* handle, bool may_upload);
  // The last close of a modified file sends it on its way. With `delete_on_close` the file is
  // deleted instead, and `handle` may be null; when that fails, the file is closed as usual.
  AERROR Cleanup(_FS_HANDLE_EXT* handle, bool delete_on_close = false);

  bool HasProgramHandle() const { return program_handles_ > 0; }  // Or is just being opened.
  bool HasProgramWriter() const override { return program_writers_ > 0; }
  bool IsOpenForWriting() override { return HasProgramWriter(); }

  // ---- Which version the server has (file_version.cpp) ----

  // Whether the connector tells of changes to this folder, or to the one that holds this file.
  bool HearsOfChanges();
  // Whether somebody may have saved, since the last listing or unseen by it, a file that programs
  // have read.
  bool IsShownTimeDoubtful();
  // Asks the server for it: editors decide by the time whether somebody else has saved the file.
  void ConfirmShownTime();
  // Before a move that gives the file a new time, which would hide a colleague's save.
  void RefreshBeforeMove(bool to_other_folder);
  // After it, where the file has changes that are still to go up: another time than the one that
  // the move gave it is then a colleague's save.
  void LearnTimeAfterMove();
  // Before a program deletes or replaces the file: what it knows must be what goes. Somebody
  // else's until the file is opened, when a newer version has come since `reader` has done so, or
  // anybody without the server's answer; or when a delete has spared what is there. This tells the
  // program of the version, too: the next time it means that, unless `is_save`. The second "Save"
  // means no other version than the first.
  Whose CheckVersionRead(const std::string& reader, bool is_save);
  // Another number, never 0, for each version that somebody else has saved. Before a program
  // replaces or deletes the file: what goes must be what the drive has shown.
  unsigned ShownVersion() const;
  void DeleteOldCopy(const UnlinkedPutTarget& copy) override;
  std::function<void()> ReplaceContent(bool is_same_version) override;
  // Whether the server may have another version than was read or changed here: there are changes,
  // or it didn't answer an open.
  bool IsVersionInDoubt() { return IsModified() || (WasContentSeen() && WasOpenedUnconfirmed()); }
  // This node takes the place of one that is open: what that one's programs delete or replace under
  // the name must still be what they have read.
  void TakeOverReaders(FileOperation& former);

  // ---- file_read_write.cpp ----

  // Inside the file's size it gives all that was asked for, or fails. HANDLE_EOF at or past the
  // end.
  AERROR ReadFile(_FS_HANDLE_EXT* handle, char* buffer, unsigned long long length,
                  unsigned long long* done, long long offset);
  // These wait for a running upload and fail with FILE_WRITE_FAILED when it outlasts the budget.
  // The first change fetches all that is to remain of the file, and fails when that does.
  // The offset kAppend stands for the file's size at that moment.
  static constexpr long long kAppend = -1;
  AERROR WriteFile(_FS_HANDLE_EXT* handle, const char* buffer, unsigned long long length,
                   unsigned long long* done, long long offset);
  // For an upload that reads what is written, and so needs no end before. `write` has its place,
  // and may take the request to the cache.
  AERROR WriteDuringUpload(_WRITEDATA& request, const std::function<AERROR()>& write);
  AERROR WriteToCache(_WRITEDATA request);
  AERROR ftruncate(_FS_HANDLE_EXT& handle, long long size, bool by_name = false);
  AERROR SetEndOfFile(_FS_HANDLE_EXT* handle, long long size);
  // True once each time that the size reaches the limit.
  bool ShouldNotifyExceededWriteCache(long long size, long long limit);

  // ---- file_attributes.cpp ----

  AERROR getattr(struct stat* attributes);
  // Seconds since the epoch; 0 leaves that time alone.
  AERROR SetFileTime(time_t creation, time_t access, time_t modification);
  AERROR access(int /*mask*/) { return AERROR::SUCCESS; }  // Servers keep no rights.

  // ---- file_unlink.cpp ----

  // Deletes the file or (empty) folder. After a failure the node is as it was.
  // `process` is the program that asks for it, if any. `why` gets what the user was told.
  AERROR unlink(const std::string& process = {}, std::string* why = nullptr);
  // While it is set, the next unlink, rename or move makes no server call.
  void SetSkipFileOperTempFile(bool skip) { skip_server_operation_ = skip; }
  bool TakeSkipFileOperTempFile() { return skip_server_operation_.exchange(false); }
  // A program that has the file open can go on reading it when the server's copy is gone.
  // ReleaseFetched takes that back when the copy has stayed.
  void FetchForOpenHandles();
  void ReleaseFetched();
  // On a folder, for a delete that has returned to its program: tells the user that `name` is still
  // on the server, and has it listed again.
  FailureReport ReportOfLateRefusal(const std::string& name);
  virtual std::shared_ptr<FileOperation> FindSiblingByName(const std::string& name) = 0;

  // ---- file_upload_control.cpp ----

  // Creates the file, empty as it is, on the server now.
  AERROR Touch();
  // CACHE_NOT_OPENED for a file without cached content; for save and retry, which report by
  // events, also for one without an unsent change.
  AERROR UploadCacheSave(const char* target);
  AERROR UploadCacheRetry();
  AERROR UploadCacheCancel();
  // An upload of a file that had this name before has ended after ours.
  void ReuploadIfOverwritten(const std::string& key);
  // Sends the cached content again, fetching nothing. False, and reported, when parts are missing.
  bool ReuploadFromCache();

  // ---- Remote changes that wait for the last writer's close (file_close.cpp) ----

  // The server has told of the file, and changes made here stand in the way of merging that.
  void MissRemoteUpdate(const _FS_FILE_V2& reported);
  void SetReconcileDetachDeferred();
  // Keeps `item`, which takes the node's name afterwards; false when no detach is deferred.
  bool HoldDeferredReplacement(const _FS_FILE_V2& item);
  bool CancelReconcileDetachDeferred();  // Whether one was deferred.

 protected:
  // Takes the node out of its folder, whatever it is doing, and leaves it DELETE_PENDING.
  virtual void RemoveSelf() = 0;
  virtual void InsertDeferredReplacement(const _FS_FILE_V2& item) = 0;
  virtual void OweRelistForDeferredDetachUpload() = 0;
  // Whether a delete would take the server's item from where somebody else has moved it.
  virtual bool IsItemElsewhere() = 0;
  // These on a folder.
  virtual void OweRelist() = 0;
  virtual AERROR ConfirmEmpty() = 0;
  // The same of what the server has, once nothing of this drive's is left to do there.
  virtual AERROR AskIfEmpty() = 0;
  // It was deleted here, and the server has not heard of it: it is as if made anew.
  virtual void Undelete() = 0;
  // The same guard for the item of that name in the folder. When that is to move before the guard
  // lets the delete go, this goes on at the new place.
  virtual DeleteGuard FollowingThisFolder(DeleteGuard guard, const _FS_FILE_V2& item,
                                          const std::string& name) = 0;

 private:
  static std::shared_ptr<FileOperation> Of(std::shared_ptr<FileUpload> node) {
    return std::static_pointer_cast<FileOperation>(std::move(node));
  }

  // What a program is about to do to the content.
  struct Change {
    const char* operation;
    _FS_HANDLE_EXT& handle;
    long long remaining;  // How much of the file's beginning outlives it, at most.
    bool marks_modified = true;
  };
  struct ReadersCopy;
  // What only a file needs that programs have opened.
  struct Use {
    // The content that a flush has failed to send; its release doesn't try again.
    std::atomic<unsigned long long> refused_version = 0;
    // What was downloaded at this time counts only once a look-up has succeeded since.
    std::atomic<platform::TimePoint> unconfirmed_since = platform::TimePoint::min();
    // When a program last opened the file, and when one did without the server's answer.
    std::atomic<platform::TimePoint> opened_at = platform::TimePoint::min();
    std::atomic<platform::TimePoint> opened_unconfirmed_at = platform::TimePoint::min();
    // Counts the versions of others that have taken the place of one that programs knew.
    std::atomic<unsigned> newest = 0;
    std::atomic<unsigned> last_opened = 0;     // By any program: `newest` as it was then.
    std::atomic<long long> last_write_ms = 0;  // Of the steady clock.
    std::mutex change_lock;  // One write or truncation at a time, so that the size is never torn.
    // A program has emptied the file, and neither its last close nor an fsync has confirmed yet
    // what takes the place of its former content, which is kept aside until then. Under the change
    // lock.
    struct Emptied {
      unsigned long long former_version;
      long long former_size;
      // By the process whose last write was refused. It may be putting back its backup, which may
      // have been cut as well.
      bool follows_refusal = false;
      RangeSet missing;  // What was refused since, and no later write has brought.
      AERROR refusal = AERROR::CACHE_WRITE_FAILED;
      bool is_whole = false;  // So a flush has found it, and nothing was refused since.
    };
    std::optional<Emptied> emptied;
    // Whose write was refused since the last emptying. Under that lock.
    std::optional<pid_t> refused_process;

    std::mutex open_lock;  // Guards what follows.
    // By name: runs of a script are of one program, and so are a file manager's workers.
    struct Program {
      std::set<pid_t> processes;  // That have opened the file; 0 for one that can't be seen.
      bool has_read = false;      // Since the file was last written here.
      unsigned opened = 0;        // `newest` when it last opened the file.
      unsigned told = 0;          // The ShownVersion that it was last refused to delete.
    };
    std::map<std::string, Program> programs;
    std::shared_ptr<OpenLookup> lookup;     // The latest.
    std::weak_ptr<OpenLookup> open_lookup;  // The latest that an open has started or joined.
    std::weak_ptr<_FS_HANDLE_EXT> fetch_for_handles;
    bool detach_deferred = false;
    std::unique_ptr<_FS_FILE_V2> deferred_replacement;
  };

  Use& use() { return use_.Get(); }

  // file_attributes.cpp
  void Describe(struct stat* attributes);

  // file_open.cpp
  bool IsDropped() const;  // From the tree, and not by a program's delete.
  AERROR OpenCounted(char mode, const std::string& process,
                     std::shared_ptr<_FS_HANDLE_EXT>& handle);
  void FetchHeadMeanwhile();
  AERROR AwaitFirstByte();
  bool IsLookupDue(bool for_writing);
  bool CanLookUp();
  AERROR RefreshForWriting(bool* confirmed);
  AERROR AwaitRefusal(OpenLookup& lookup);

  // file_version.cpp
  // Joins a look-up that was asked for within `max_age` and is still running.
  std::shared_ptr<OpenLookup> StartLookup(std::chrono::milliseconds max_age = {});
  enum class Answer { kMerge, kShowTime };
  std::shared_ptr<OpenLookup> StartQuestion(bool had_content, Answer to);
  AERROR AskForVersion(bool had_content, Answer to);
  AERROR TakeLookupAnswer(const _FS_FILE_V2& found, platform::TimePoint asked, bool had_content);
  AERROR ConfirmVersion(std::chrono::milliseconds max_age,
                        const std::function<bool()>& give_up) override;
  AERROR ConfirmBeforeDownload(const _FS_HANDLE& download) override;
  bool IsFirstLook() override;
  bool TakeFirstLook(long long size, const std::string& mtime, platform::TimePoint asked) override;
  bool HoldsUnconfirmedBytes();
  void ConfirmCachedVersion(std::chrono::milliseconds max_age = {});
  // Makes a call about this file until it has the server's word. Before each repetition the server
  // is asked for the version, so no two are mixed.
  AERROR AwaitWord(const std::function<AERROR()>& call, Patience patience = {});
  AERROR LookAgain();
  void ConfirmWholeRead(ICacheObj* object, bool is_last_chance);
  void NoteOpened(const std::string& program, bool reads, bool confirmed);
  // Whether the server may have another version than the program has read.
  bool IsReadInDoubt(const std::string& process);
  // What a process has read or written, its program knows for as long as that process runs.
  std::optional<Use::Program> FindProgram(const std::string& name);
  bool WasOpenedUnconfirmed();
  void OnOtherVersionLocked(bool content_seen, bool is_others) override;
  AERROR PrepareForChange(const Change& change);
  AERROR FetchRest(ICacheObj& object, long long end);

  // file_close.cpp
  AERROR UploadAtFlush(const std::shared_ptr<_FS_HANDLE_EXT>& handle);
  void FinishWriting(const std::shared_ptr<_FS_HANDLE_EXT>& handle);
  void FindCutBackup();
  AERROR CheckContent();
  void ConfirmContent();
  bool SettleEmptied();
  bool IsEmptyAndNotToBeSent(const _FS_HANDLE_EXT& handle);
  bool IsUploadDueAtClose(const _FS_HANDLE_EXT& handle);
  void UploadAtClose();
  bool ApplyDeferredReconcileDetach();
  void RefreshAfterMissedRemoteUpdate();

  // file_read_write.cpp
  AERROR ReadOneVersion(const std::shared_ptr<_FS_HANDLE_EXT>& handle, _READDATA& request);
  void ReportFailedFetch(_FS_HANDLE_EXT& handle, AERROR result);
  AERROR ReadOnce(const std::shared_ptr<_FS_HANDLE_EXT>& handle, ICacheObj* object,
                  _READDATA& request);
  AERROR ChangeContent(const Change& change, const std::function<AERROR()>& apply);
  AERROR EmptyLocked();
  void NoteRefusedWrite(const _WRITEDATA& request, AERROR refusal);
  void NoteWrite();

  // file_unlink.cpp
  AERROR DeleteOnClose();
  void SettleUnlinkMark();
  std::shared_ptr<ReadersCopy> StartFetchForOpenHandles();
  void EndFetches();  // When no program has the file open any more.
  void EndFetchForHandles();
  AERROR DeleteFileOnServer(const std::shared_ptr<IProtocol_V2>& protocol,
                            const std::shared_ptr<ReadersCopy>& copy, bool in_doubt,
                            std::string* message);
  AERROR CheckBeforeDelete(const std::string& process, bool* in_doubt, std::string* message);
  AERROR DeleteServerDirectory(const std::shared_ptr<IProtocol_V2>& protocol, std::string* message);
  AERROR QueueDirectoryDelete(const std::shared_ptr<IProtocol_V2>& protocol,
                              const _FS_FILE_V2& item);
  // The file that has the name which this one had before it stepped aside; null if none has.
  std::shared_ptr<FileOperation> DocumentOfBackup();
  DeleteGuard GuardForBackup();

  // file_upload_control.cpp
  void DiscardLocalContent(const char* from);
  void RemoveIfNeverUploaded();

  std::atomic<int> program_handles_ = 0;
  std::atomic<int> program_writers_ = 0;
  std::atomic<std::uint16_t> others_version_ = GetIno();  // As no other node had under the name.
  std::atomic<bool> skip_server_operation_ = false;
  std::atomic<bool> missed_remote_update_ = false;
  std::atomic<bool> ever_written_ = false;
  std::atomic<bool> cancelled_while_open_ = false;
  std::atomic<bool> exceeded_write_cache_ = false;
  Lazy<Use> use_;
};
