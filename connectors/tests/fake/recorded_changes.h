#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "common/host_interfaces.h"

namespace fake {

// A change sink that writes each call down as a line, and answers SUCCESS. Thread-safe.
//
//   "Added PARENT NAME"   "Removed PARENT ID"   "Removed PARENT ID NAME"   "Changed ID"
//   "Refresh ID"
class RecordedChanges final : public IFileChanges {
 public:
  AERROR Added(const char* parent_id, const _FS_FILE_V2* file) override;
  AERROR Removed(const char* parent_id, const char* text, char separator, const char* id,
                 const char* name) override;
  AERROR Changed(const char* id, const _FS_FILE_V2* file) override;
  AERROR Refresh(const char* id) override;

  // The lines since the last Take.
  std::vector<std::string> Take();
  // Whether such a line is there, or comes in time.
  [[nodiscard]] bool Await(const std::string& line) const;
  _FS_FILE_V2 last_added() const;

 private:
  AERROR Write(std::string line);

  mutable std::mutex mutex_;
  std::vector<std::string> lines_;
  _FS_FILE_V2 last_added_;
};

}  // namespace fake
