// Makes the changes to one remote path reach the server in the order in which they were made here.
//
// Deletes and moves are run by the chain, as jobs of the meta queue, at most four at a time. An
// upload, or a move that its caller makes itself, only reserves a place (PathOpTicket). A delete
// that its guard holds back is parked, and so is what gets no answer until the server is back: they
// take none of the four places. An entry starts when all earlier ones on its keys have completed,
// whatever their result; a folder's delete, when there is none below the folder either.
//
// `scope` is the drive's mount point and `path` a server id, or a folder's id, "/" and a name.
// Thread-safe. The chain's lock is a leaf and no callback runs under it, so the questions may be
// asked under any lock. Without a meta queue an operation runs inside the call that frees its way.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>
#include <vector>

#include "filesystem/serverops/server_op.h"

struct PendingPathOp;

class PathOpChain {
 public:
  using Entry = std::shared_ptr<PendingPathOp>;

  static PathOpChain& Instance();

  // Paths that differ only in doubled slashes, outer slashes or case share a key.
  static std::string MakeKey(const std::string& scope, const std::string& path);

  // `on_failure` also hears, as CANCEL, that the guard has kept the item. With `upload`, that
  // upload's own entry, it comes right behind that one: what was queued since counts on the name
  // being free.
  void QueueDelete(const std::string& scope, const std::string& path,
                   std::shared_ptr<IProtocol_V2> protocol, const _FS_FILE_V2& item,
                   DeleteGuard guard = {}, FailureReport on_failure = {},
                   const std::string& name_path = {}, const Entry& upload = {});
  // Of a folder, which comes after all that is pending below it. `check_empty` is then asked before
  // each attempt, and may call the server. `undelete` is for TakeBackFolderDelete.
  void QueueFolderDelete(const std::string& scope, const std::string& path,
                         std::shared_ptr<IProtocol_V2> protocol, const _FS_FILE_V2& item,
                         std::function<AERROR()> check_empty, FailureReport on_failure,
                         const std::string& name_path, std::function<void()> undelete);
  // For who makes a folder of that name: when the former one only waits for what is below it, its
  // delete is dropped, and `undelete` called.
  void TakeBackFolderDelete(const std::string& scope, const std::string& name_path);
  // Something has happened that a guard may be waiting for. They are also asked five times a
  // second.
  void AskGuardsAgain();
  // Deletes what an upload wrote under `name_path` for a file that has left that name; `upload` as
  // above.
  void QueueUnlinkedUploadDelete(const std::string& scope, const std::string& name_path,
                                 std::shared_ptr<IProtocol_V2> protocol, const _FS_FILE_V2& item,
                                 LeftoverChecks checks, const Entry& upload = {},
                                 FailureReport on_failure = {});
  // `item` carries the new name. `on_end` may be empty.
  void QueueMove(const std::string& scope, const std::string& source_path,
                 const std::string& target_dir, const std::string& target_path,
                 std::shared_ptr<IProtocol_V2> protocol, const _FS_FILE_V2& item,
                 std::function<void(const MoveOutcome&)> on_end);

  // Places for work that the caller does itself. Empty paths are left out; without any the result
  // is null. Every entry must be given to Complete. `give_way` hears who wants the upload to end,
  // and waits for nothing.
  using GiveWay = std::function<void(const GuardQuestion&)>;
  Entry QueueUpload(const std::string& scope, const std::string& path,
                    const std::string& name_path = {}, const Moment& asked = {},
                    GiveWay give_way = {});
  Entry QueueCallerMove(const std::string& scope, const std::string& from_path,
                        const std::string& to_path);
  // Whether the entry's turn came in time and before `give_up` answered true or the request was
  // interrupted. If not, the caller must leave the server alone.
  bool WaitReady(const Entry& entry, unsigned long long max_ms,
                 const std::function<bool()>& give_up = {});
  // When the entry was asked for, or the first that it waited behind.
  static Moment AskedAt(const Entry& entry);
  // An entry that still waits keeps its place until its turn comes. A second call does nothing.
  void Complete(const Entry& entry);

  // For a drive that can wait no longer: its deletes and moves are told as failed with TIMEDOUT,
  // and those that have not begun never do.
  void GiveUp(const std::string& scope);

  // These look at the last entry of the path only.
  bool IsPending(const std::string& scope, const std::string& path);
  bool IsPendingMove(const std::string& scope, const std::string& path);
  bool IsPendingDelete(const std::string& scope, const std::string& path);
  bool IsPendingUnlinkedUploadDelete(const std::string& scope, const std::string& path);
  // Whether the path's first waits for a server that has been asked since, and doesn't answer. Else
  // it is asked now.
  bool IsHeldUp(const std::string& scope, const std::string& path, platform::TimePoint since);

  // Without those of an operation that has failed, from before that is told: a listing that is
  // asked for on hearing of it must show what the server still has.
  std::unordered_set<std::string> PendingKeys(const std::string& scope);
  // Deletes and moves of all drives that have not completed.
  int PendingCount();
  int PendingDeleteCount();

  // The waits are interruptible and answer false when they gave up; also, but for the first, when
  // what they wait for waits for a server that still doesn't answer.
  bool WaitIdle(unsigned long long max_ms);  // Until nothing is left but such operations.
  // Until nothing is pending strictly below the folder.
  bool WaitUnder(const std::string& scope, const std::string& folder, unsigned long long max_ms);
  // The same before the folder moves to `target`. What only reads there, or writes for a file that
  // has gone, gives way, at the latest after the grace.
  bool ClearUnder(const std::string& scope, const std::string& folder, const std::string& target,
                  unsigned long long grace_ms, unsigned long long max_ms);
  // For a delete that has given way. It is pending from now on where the folder takes the path, so
  // no listing brings the file back. `go_on` is called with that place once `is_held` answers
  // false, which is asked five times a second.
  void QueueBehindFolderMove(const std::string& scope, const std::string& path,
                             std::function<bool()> is_held,
                             std::function<void(const Entry& place)> go_on);
  // Before a move onto the path: until the delete of an upload's leftover there has completed.
  // When the wait gives up, that delete makes no further attempt.
  bool WaitUnlinkedUploadDeleteBeforeMove(const std::string& scope, const std::string& path,
                                          unsigned long long max_ms);

 private:
  class AsyncServerOp;
  static constexpr int kMaxRunning = 4;

  void WantName(const Entry& entry);
  GuardQuestion WhoWaitsForLocked(const PendingPathOp& entry) const;
  bool IsFolderWantedLocked(const PendingPathOp& entry) const;
  Entry Enqueue(Entry entry, const std::string& scope, const std::string& path,
                const std::string& second_path, const Entry& behind = {});
  bool Wait(std::unique_lock<std::mutex>& lock, unsigned long long max_ms,
            const std::function<bool()>& done);
  bool WaitUnlessSilent(std::unique_lock<std::mutex>& lock, unsigned long long max_ms,
                        const std::function<bool()>& done, const std::function<Entry()>& awaited,
                        const std::function<bool()>& give_up = {});
  bool BeginFolderDelete(const std::string& scope, PendingPathOp& entry);
  static std::string KeyPrefixOf(const std::string& scope, const std::string& folder);
  void AskToGiveWay(const std::string& prefix);
  Entry TailLocked(const std::string& key) const;
  Entry Tail(const std::string& scope, const std::string& path);
  GuardQuestion QuestionFor(const PendingPathOp& entry);
  bool MayBeOvertaken(const PendingPathOp& entry);
  bool StandsStillLocked() const;
  bool AwaitServer(const Entry& entry);
  void Resume(const Entry& entry);
  bool IsIdleLocked() const;
  Entry FindSilentLocked(const std::vector<std::string>& keys) const;
  static bool StaysSilent(const PendingPathOp& entry, platform::TimePoint since);
  void Park(const Entry& entry);
  void UnparkLocked();
  void WatchParked();
  bool IsFirstLocked(const PendingPathOp& entry) const;
  void RemoveLocked(const Entry& entry);
  std::vector<Entry> TakeRunnableLocked();
  static void Dispatch(const std::vector<Entry>& entries);

  std::mutex mutex_;
  std::condition_variable completed_;
  std::map<std::string, std::deque<Entry>> lines_;  // By key, oldest first; never an empty one.
  std::deque<Entry> runnable_;  // Deletes and moves that wait only for one of the four places.
  std::vector<Entry> parked_;
  // By the beginning of the keys below a folder that is to move: where to.
  std::multimap<std::string, std::string> clearing_;
  bool watching_parked_ = false;  // A thread runs WatchParked.
  int running_ = 0;
  int pending_ = 0;
  int pending_moves_ = 0;
  platform::AwakeClock::time_point moved_on_;  // When one of them last ended, or the first began.
  platform::TimePoint stood_still_ = platform::TimePoint::min();  // Until then, for a while.
  int awaiting_server_ = 0;                                       // Of the pending ones.
};
