// One listing of one folder: asks the connector, then brings the children in line with its answer.
//
// The answer is older than the moment at which it is applied. So it has no say about a name or an
// item that was changed here since it was asked for, or had a server operation pending; nor about
// what holds work that the server has not got.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_set>
#include <utility>

#include "common/async_obj.h"
#include "common/host_interfaces.h"
#include "filesystem/tree/file.h"

enum class ListingReason {
  kWanted,      // A program waits for it.
  kBackground,  // The children are served meanwhile.
  kOwed,        // The same, for a remote change that was held back.
  kAhead,       // A walk is likely to want it.
};

class FindFiles final : public IFileList, public IAsyncObj {
 public:
  using Reason = ListingReason;

  // `complete` asks for all records before the connector returns, even where it could send them
  // later, as notices.
  FindFiles(std::shared_ptr<File> folder, Reason reason, bool complete);

  AERROR AddFile(const _FS_FILE_V2* item) override;
  // The folder holds the job until it has ended through one of these.
  void Process(void* context) override;
  void Canceled(void* context) override;

  const Reason reason;
  const bool complete;
  platform::TimePoint asked_at() const { return asked_at_; }
  platform::TimePoint answered_at() const { return answered_at_; }  // Once it has ended.
  std::chrono::nanoseconds slept_before() const { return slept_before_; }

  // Under the folder's listing lock.
  bool awaited = false;   // Somebody is to be told of a failure.
  bool obsolete = false;  // Its answer is no longer wanted.
  bool outlasted_a_wait = false;
  bool done = false;
  AERROR result = AERROR::SUCCESS;

 private:
  struct Changes;

  AERROR AskServer(std::string* message);
  void NotePendingOperations();
  bool IsUnsettled(const std::string& key, const std::string& id, const std::string& name) const;
  void ChooseAmongTwinsLocked();
  void ReconcileLocked(Changes& changes);
  void MatchLocked(const std::string& key, const std::shared_ptr<File>& child, Changes& changes);
  void MissRemoteChange();
  void NoteGoneVersion(const File& child);
  void SuspectLookalikesLocked(Changes& changes);
  std::shared_ptr<File> AddLocked(const std::string& key, const _FS_FILE_V2& record,
                                  Changes& changes);
  bool RemoveLocked(const std::string& key, const std::shared_ptr<File>& child, Changes& changes);
  void Apply();

  const std::shared_ptr<File> folder_;
  const platform::TimePoint asked_at_ = platform::Now();
  const std::chrono::nanoseconds slept_before_ = platform::TotalSleep();  // The machine.
  platform::TimePoint answered_at_ = asked_at_;
  std::string mount_point_;
  std::string folder_id_;

  std::map<std::string, _FS_FILE_V2> records_;  // By NameKey.
  std::vector<_FS_FILE_V2> twins_;              // Those whose key a later record has taken.
  bool has_nameless_items_ = false;
  std::unordered_set<std::string> pending_;  // Keys of the PathOpChain.
  std::unordered_set<std::string> changed_meanwhile_;
  bool notes_gone_versions_ = false;  // Content is cached that one of them may have replaced.
  std::set<std::pair<long long, std::string>> gone_versions_;
  bool kept_for_upload_ = false;
};
