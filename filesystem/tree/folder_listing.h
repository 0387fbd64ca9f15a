// Where the listing of one folder stands. Private to File and its friends.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>
#include <vector>

#include "filesystem/tree/echoes.h"
#include "filesystem/tree/file.h"

struct File::Listing {
  std::mutex lock;  // Guards all of this, and the outcome of `job`.
  std::condition_variable changed;

  std::shared_ptr<FindFiles> job;  // A folder is never listed twice at once.
  // The keys and ids of children that came or went while `job` has been running.
  std::unordered_set<std::string> changed_meanwhile;
  VacatedNames vacated;  // Only where the connector sends notices.
  int uploads = 0;       // Of children, running now.

  std::unordered_multiset<std::string> being_vacated;  // By renames that are still queued.
  std::unordered_set<std::string> not_vacated;         // By those that have failed.

  platform::TimePoint time;  // When the last listing ended.
  bool listed = false;       // The children are complete.
  bool ever_listed = false;  // Programs may remember what was there, or missing.
  bool failed = false;       // The last listing did.
  bool owed = false;         // A remote change was held back.
  bool again = false;        // One was asked for that `job` may be too old for.
  bool closing = false;
  // The server has more in it than the children show: names that no file can have here.
  bool has_nameless_items = false;
  // The server has these too, each beside a child whose name differs from it only in case.
  std::vector<std::string> hidden_twins;
};
