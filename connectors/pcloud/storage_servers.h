#pragma once

#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace PCLOUD {

// Which of the servers that have a file is asked for it: the best that hasn't failed. When all
// have, it was hardly their fault, and none counts any more. Thread-safe.
class StorageServers {
 public:
  // `links` lead to the same file, the one to the best server first.
  std::string Choose(const std::vector<std::string>& links);
  bool HasFailed(const std::string& link) const;
  void NoteFailure(const std::string& link);

 private:
  mutable std::mutex mutex_;
  std::set<std::string> failed_;
};

}  // namespace PCLOUD
