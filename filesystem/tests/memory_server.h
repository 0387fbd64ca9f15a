// A storage service in memory, with its connector.
//
// It is as strict as the real ones. Names heed case. Deleting a folder takes all below it. With
// real ids an upload without an id is refused where the name is taken, and told by what; with paths
// for ids it overwrites what has the name, unless that must be new. Only the kind with
// kFeaturePathIds moves onto a taken name, unless that must be new. The kinds that report changes
// tell with each download which version it is of; the others, like SFTP, only that the file ends
// with it. The kind that stores paths tells its time, too: while it writes in place only if asked.
// An upload that has all arrived is carried out, also when its connection is cut before the answer:
// after a standstill, too, and behind what has come in the meantime.
#pragma once

#include <atomic>
#include <future>
#include <list>
#include <map>
#include <optional>

#include "common/learned_features.h"
#include "common/protocol.h"
#include "filesystem/tests/call_script.h"

namespace test {

// The feature words of the kinds of server.
inline constexpr unsigned long long kRealIds = kFeatureTrueTimes;
inline constexpr unsigned long long kStoredPaths = kFeatureTrueTimes | kFeatureStoredPathIds;
inline constexpr unsigned long long kPathIds =
    kFeatureTrueTimes | kFeatureServerTimes | kFeaturePathIds;
inline constexpr unsigned long long kReportsChanges = kFeatureTrueTimes | kFeatureReportsChanges;
inline constexpr unsigned long long kAsyncListing =
    kFeatureTrueTimes | kFeatureServerTimes | kFeatureAsyncListing;

// Path -> content; a folder's path ends in a slash and has no content.
using Tree = std::map<std::string, std::string>;

// Thread-safe. Paths are those of Call.
class MemoryServer final : public IProtocol_V2, public CallScript {
 public:
  explicit MemoryServer(unsigned long long features) : features_(features) {}
  ~MemoryServer();

  // What somebody else does on the server. Missing folders are made. The kinds that report changes
  // tell the drive before these return.
  void Put(const std::string& path, const std::string& content);
  void PutWithinTheSecond(const std::string& path,
                          const std::string& content);  // Of its last save.
  // Like `cp -p` or `rsync -a`: the file brings its time along.
  void PutDated(const std::string& path, const std::string& content, time_t modified);
  void MakeFolder(const std::string& path);
  void Remove(const std::string& path);
  void Clear();
  void MoveItem(const std::string& from, const std::string& to);
  // While off, those changes are never reported.
  void SetReporting(bool on) { reporting_ = on; }
  // Reports, as a real service does some time later, what the drive itself has changed.
  void EchoOwnChanges();

  // Of learned_features.h.
  void ShowFeature(unsigned long long bits) { learned_features_ |= bits; }

  // Like a cloud drive: others share this file for reading. Only before the mount.
  void ShareForReading(const std::string& path) { only_read_ = path; }

  // Its clock goes on.
  void LetTimePass(std::chrono::seconds time) { clock_ahead_ += time.count(); }

  Tree Content() const;
  std::optional<std::string> ContentOf(const std::string& path) const;  // Nothing for a folder.
  std::string IdOf(const std::string& path) const;                      // Empty when missing.
  time_t TimeOf(const std::string& path) const;
  long long BytesRead() const { return bytes_read_; }  // By all downloads.

  // Like FTP: an upload empties the file first, whoever's it is, and a failed one leaves what had
  // arrived.
  void SetWritesInPlace(bool on) { in_place_ = on; }
  // Besides, the file has its full length from the beginning, in zeros.
  void SetReservesLength(bool on) { in_place_ = reserves_length_ = on; }
  // Like SFTP: the time that is told of an upload is assumed, and too early by so many seconds; of
  // a new folder none is told.
  void SetAssumesTimes(int seconds_off) { assumes_times_ = seconds_off; }

  // Like nginx: it serves such items, and doesn't list them. Only before the mount.
  void ServeDotNamesLikeNginx() { hides_dot_names_ = true; }
  // Like Apache: a look-up tells the version's tag, and the file system's upload replaces no other.
  // Only before the mount.
  void CompareVersions() { compares_versions_ = true; }
  // Like some servers that pass another's files on: a file has a new tag at each look, so that all
  // such uploads are refused.
  void ChangeTagsAtEachLook() { compares_versions_ = changes_tags_ = true; }
  // Like Apache: each download tells a tag of the content. Only before the mount.
  void TellTags() { tells_tags_ = true; }
  // Like `ls` with files of last year. Only before the mount.
  void ListWholeDays() { lists_whole_days_ = true; }
  // Like `ls` on a server whose clock has been moved: whole minutes, by so many hours off.
  void ListHoursOff(int hours) { listed_hours_off_ = hours; }
  // Like a service whose listings lag: they go on telling of this file as it is now.
  void ListAsOfNow(const std::string& path);

  // Like a Unix server: a move takes the place of what has the name.
  void SetMovesOverwrite(bool on) { moves_overwrite_ = on; }
  void SetMovesGiveNewTimes(bool on) { moves_give_new_times_ = on; }
  // Like sabre/dav: a move to another folder copies all that is moved, and deletes it there.
  void CopyToOtherFolders() { copies_to_folders_ = true; }
  // Like a service that stamps documents: it stores what this makes of them. Only before the mount.
  void RewriteUploads(std::function<std::string(const std::string&)> rewrite) {
    rewrite_ = std::move(rewrite);
  }
  // Like a faulty proxy: an upload over a file is confirmed, and the file stays as it was.
  void SwallowUploads(bool on) { swallows_ = on; }
  // Like a connector that has waited for long to send the next upload, while this happened.
  void KeepBackNextUpload(std::function<void()> meanwhile) {
    std::lock_guard lock(mutex_);
    keeps_back_ = std::move(meanwhile);
  }
  // Like a web server whose files somebody overwrites as they are sent: this happens before the
  // last piece of the next file that is read to its end, and the answer doesn't tell.
  void OverwriteAsItIsSent(std::function<void()> save) {
    std::lock_guard lock(mutex_);
    overwrites_ = std::move(save);
  }
  // Like a hotel's login: every download brings this page. Null ends it.
  void AnswerReadsWith(std::shared_ptr<const std::string> page) { page_ = std::move(page); }
  // Ids that hold the path, but don't begin with it: "<folder/file>". Only before the mount.
  void WrapIds() { wrap_ids_ = true; }

  void Release() override {}  // It is held by std::shared_ptr.
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;
  AERROR SetQuota(unsigned long long total, unsigned long long used) override;
  AERROR GetType(char** out) override;
  AERROR GetFileList(const char* id, IFileList* sink, char**) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char**) override;
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* rec, char**) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* rec, char**) override;
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* rec, char**) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* rec, char**) override;
  AERROR Delete(_FS_FILE_V2* rec, char**) override;
  AERROR DeleteDirectory(_FS_FILE_V2* rec, char** msg) override { return Delete(rec, msg); }
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char**) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* rec, UPLOAD_FLAG flag, char**) override;
  AERROR SetFileTime(const char* id, const char* ctime, const char* atime, const char* mtime,
                     _FS_FILE_V2* out, char**) override;
  AERROR SetOpt(const char* key, const char* value) override;
  unsigned long long GetFeature() override { return features_ | learned_features_; }
  AERROR GetRootID(char* buf, int* len) override;
  std::string GetPID() override { return "memory"; }
  AERROR SetChangesCallback(IFileChanges* sink) override;
  void RefuseOption(std::string key) {
    refused_option_ = std::move(key);
  }  // Only before the mount.
  std::string Option(const std::string& key) const;

  void FreeMsg(char*) override {}
  AERROR Connect(IProtocolAuth*, const char*) override { return AERROR::SUCCESS; }
  AERROR GetUserInfo(char*, int*) override { return AERROR::NOT_SUPPORTED; }
  AERROR GetChanges(IFileChanges*, char**) override { return AERROR::NOT_SUPPORTED; }
  AERROR GetCredential(char*, int*) override { return AERROR::NOT_SUPPORTED; }
  AERROR GetIdentifier(char*, int*) override { return AERROR::NOT_SUPPORTED; }
  AERROR SetLocalConfiguration(ILocalConfiguration*) override { return AERROR::NOT_SUPPORTED; }
  AERROR GetShareableLink(_FS_FILE_V2*, std::string&) override { return AERROR::NOT_SUPPORTED; }

 private:
  struct Item {
    int number = 0;
    std::shared_ptr<const std::string> content;  // Null for a folder.
    time_t created = 0, accessed = 0, modified = 0;
    int version = 0;
  };
  struct Change {
    bool removed;
    _FS_FILE_V2 record;
  };
  using Changes = std::vector<Change>;
  struct UploadOutcome {
    AERROR result;
    _FS_FILE_V2 stored;
  };

  // These expect the lock.
  bool IdsArePaths() const { return features_ & (kFeaturePathIds | kFeatureStoredPathIds); }
  std::string IdFor(const std::string& path) const;
  std::optional<std::string> Find(const std::string& id) const;
  _FS_FILE_V2 Describe(const std::string& path) const;
  _FS_FILE_V2 LookUp(const std::string& path);  // With its tag.
  std::vector<std::string> AtAndBelow(const std::string& path) const;
  void Store(const std::string& path, std::shared_ptr<const std::string> content, Changes& changes);
  void Erase(const std::string& path, Changes& changes);
  void Relocate(const std::string& from, const std::string& to, Changes& changes);

  std::string PathForRules(const std::string& id) const;
  // Records the call and runs `act`, under the lock, between its rules.
  AERROR Perform(const Call& call, const std::function<AERROR()>& act);
  AERROR MoveOnServer(const std::string& id, const std::optional<std::string>& folder_id,
                      _FS_FILE_V2* rec);
  AERROR MeetRules(const Call& call, const std::shared_ptr<_FS_HANDLE>& handle, std::string& data,
                   const IsCut& is_cut = {});
  AERROR Receive(const Call& call, const std::shared_ptr<_FS_HANDLE>& handle, ICacheIO* source,
                 long long size, std::string& data);
  AERROR StoreUpload(const std::string& folder_id, std::string data, _FS_FILE_V2* rec,
                     UPLOAD_FLAG flag);
  void ChangeFromOutside(const std::function<void(Changes&)>& change);
  void Report(const Changes& changes);

  const unsigned long long features_;
  std::atomic<unsigned long long> learned_features_ = 0;
  std::atomic<bool> reporting_ = true;
  std::atomic<bool> in_place_ = false;
  std::atomic<bool> reserves_length_ = false;
  std::atomic<int> assumes_times_ = 0;
  std::atomic<long long> bytes_read_ = 0;
  std::atomic<bool> swallows_ = false;
  std::atomic<std::shared_ptr<const std::string>> page_;
  std::atomic<time_t> clock_ahead_ = 0;
  std::atomic<bool> moves_overwrite_ = features_ & kFeaturePathIds;
  std::atomic<bool> moves_give_new_times_ = false;
  std::atomic<bool> copies_to_folders_ = false;
  std::function<std::string(const std::string&)> rewrite_;
  bool wrap_ids_ = false;
  bool hides_dot_names_ = false;
  bool tells_tags_ = false;
  bool compares_versions_ = false;
  bool changes_tags_ = false;
  bool lists_whole_days_ = false;
  std::atomic<std::optional<int>> listed_hours_off_;
  std::string refused_option_;
  std::string only_read_;

  mutable std::mutex mutex_;
  std::map<std::string, Item> items_ = {{"", {}}};
  std::map<std::string, _FS_FILE_V2> listed_late_;  // By path.
  std::map<int, std::string> paths_ = {{0, ""}};    // By the item's number.
  int last_number_ = 0, last_version_ = 0;
  Changes own_changes_;
  std::function<void()> overwrites_;
  std::function<void()> keeps_back_;
  std::map<std::string, std::string> options_;
  unsigned long long total_ = 100ULL << 30, used_ = 0;
  std::list<std::future<void>> listings_;
  std::list<std::future<UploadOutcome>> cut_uploads_;

  std::mutex sink_mutex_;  // Held while the sink is called.
  IFileChanges* sink_ = nullptr;
};

}  // namespace test
