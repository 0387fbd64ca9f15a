// The locked files of each drive. Paths count without regard to case, as they do on a drive.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "common/keyed_database.h"

namespace server {

struct FileLock {
  std::string path;
  std::string item_id;
  long long account = 0;
  std::string email;
  std::string device_guid;
  std::string device_name;
};

class Locks {
 public:
  explicit Locks(KeyedDatabase& database) : database_(database) {}

  std::optional<FileLock> Find(long long drive, const std::string& path) const;
  std::vector<FileLock> OfDrive(long long drive) const;
  // False when the file is locked already.
  bool Add(long long drive, const FileLock& lock);
  void Remove(long long drive, const FileLock& lock);

 private:
  KeyedDatabase& database_;
};

}  // namespace server
