// When one folder is listed, who waits for that, and what a listing must keep away from.
//
// Thread-safe. The listing lock is taken after the folder's children lock. Waits are interruptible.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "common/aerror.h"
#include "filesystem/tree/echoes.h"

class File;
class FindFiles;
enum class ListingReason;

class FolderListing {
 public:
  explicit FolderListing(File& folder) : folder_(folder) {}

  // ---- Starting and awaiting a listing ----

  // Makes sure that the folder is listed, and lists it again when that is due. Only a folder that
  // was never listed, or `force`, gives the listing's error.
  AERROR Fetch(bool force);
  // Lists again, in the background.
  void Refresh();
  // Starts a listing that nobody waits for yet. False when the folder needs none. It is good for
  // `fetch_list_sync`: whoever looks into the folder later, as the first, has it listed anew.
  bool ListAhead();
  // But for a walk it is as new as the others.
  void ReachedByWalk();
  // For a program that reads the folder, misses a name in it or asks for a file's time: when the
  // last listing is too old or has failed, gives the next a moment to end. True when it has.
  bool AwaitIfDue();
  // When programs next have the folder listed. In the past while that is overdue.
  platform::TimePoint NextDue();
  // Before a name is taken to be free: gives a listing that is under way a moment to end.
  void AwaitRunningListing();
  // A remote change was held back; the second makes up for it, unless uploads still run.
  void Owe();
  void RelistIfOwed();

  void MarkNewAndEmpty();  // There is nothing to ask the server about.
  void Forget();           // The next look into the folder waits for a new listing.
  void OutdateRunning();   // The folder moves or has moved, and the ids in the answer with it.
  void Close();            // No listing starts any more.

  // ---- For the running FindFiles ----

  // Keeps it, whose answer may be older, away from this name or id. Hold the children lock.
  void NoteChange(const std::string& key_or_id);
  struct Applying {
    std::unordered_set<std::string> changed_meanwhile;
    bool announce = false;  // To programs that remember what was there.
  };
  // Nothing when its answer is no longer wanted. Hold the children lock.
  std::optional<Applying> BeginApplying(bool has_nameless_items);
  void SetHiddenTwins(std::vector<std::string> names);
  bool IsFailureWorthTelling(AERROR result);
  void End(AERROR result);

  // ---- What the server has beyond the children ----

  // An item of just this name that can't be shown beside a child, whose name differs only in case.
  bool HasHiddenTwin(const std::string& name);
  bool HasNamelessItems();  // Names that no file can have here.

  // ---- Uploads of children, which no listing should cross ----

  void BeginUpload();
  void EndUpload();
  bool IsUploadRunning();
  void AwaitUploads(std::chrono::milliseconds limit);

  // ---- Names that this drive is giving up ----

  // Whether it has just taken the name out; only where the connector sends notices.
  void NoteVacated(const std::string& name);
  bool WasVacated(const std::string& name);
  // Where ids are paths, a rename returns before the server has made it, and its program goes on as
  // if the old name were free. So whatever would overwrite or delete that name asks here first: it
  // waits for such a rename, and is refused (ACCESS_DENIED) when one has failed and no program has
  // read the folder since: until then nobody knows that the file is still there.
  AERROR AwaitRenamesFrom(const std::string& name);
  void BeginQueuedRename(const std::string& old_key);
  void EndQueuedRename(const std::string& old_key, bool file_stayed);
  void ForgetRefusedRename(const std::string& old_key);
  void NoteReadByProgram();

 private:
  using Lock = std::unique_lock<std::mutex>;

  std::shared_ptr<FindFiles> StartListing(Lock& lock, ListingReason reason);
  bool AwaitListing(Lock& lock, std::shared_ptr<FindFiles> job, std::chrono::milliseconds limit);
  std::chrono::milliseconds MaxAge() const;
  bool IsOlderThan(std::chrono::milliseconds age) const;
  bool HasSleptSince() const;
  void RelistIfDue(Lock& lock);
  bool AwaitRunning(Lock& lock);

  File& folder_;
  std::mutex lock_;  // Guards all that follows, and the outcome of `job_`.
  std::condition_variable changed_;

  std::shared_ptr<FindFiles> job_;  // A folder is never listed twice at once.
  // The keys and ids of children that came or went while `job_` has been running.
  std::unordered_set<std::string> changed_meanwhile_;
  VacatedNames vacated_;
  int uploads_ = 0;

  std::unordered_multiset<std::string> being_vacated_;  // By renames that are still queued.
  std::unordered_set<std::string> not_vacated_;         // By those that have failed.

  platform::TimePoint time_;                 // When the server answered the last listing.
  std::chrono::nanoseconds slept_before_{};  // The machine, until it was asked.
  bool listed_ = false;                      // The children are complete.
  bool seen_ = false;                        // Programs may remember what was there, or missing.
  bool failed_ = false;                      // The last listing did.
  bool slow_ = false;                        // It took longer than programs wait.
  bool owed_ = false;
  bool again_ = false;  // One was asked for that `job_` may be too old for.
  bool closing_ = false;
  bool has_nameless_items_ = false;
  std::vector<std::string> hidden_twins_;
};
