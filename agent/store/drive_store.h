#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/store/drive.h"
#include "agent/tscore/tscore.h"

class KeyedDatabase;

namespace agent {

// A drive that was mounted when the agent last wrote that down.
struct KnownMount {
  std::string email, guid, path;
  std::string service;  // Which run of the mount service had it.
  bool needed_one_time_values = false;

  bool operator==(const KnownMount&) const = default;
};

// drives.dat: every user's drives, by e-mail address, so that a new token finds them; which of them
// are mounted; and what is known of the remembered accounts. Reads of drives come from memory. Any
// thread.
class DriveStore {
 public:
  // It runs under the store's lock.
  using Edit = std::function<void(Drives& drives)>;

  // A damaged file is renamed and a new one begun: it may be the only copy of local drives. When
  // one can't be opened for another reason, it stays and DatabaseError is thrown: its drives would
  // seem to be gone. When there can be no file at all, nothing is stored.
  DriveStore();
  ~DriveStore();

  Drives DrivesOf(const std::string& email) const;
  std::optional<Drive> Find(const std::string& email, const std::string& id) const;
  std::optional<Drive> FindByGuid(const std::string& email, const std::string& guid) const;

  // False, with nothing changed, when it can't be written.
  [[nodiscard]] bool Change(const std::string& email, const Edit& edit);
  // For what has happened elsewhere already: when it can't be written, it holds all the same, and
  // is stored at the next call of either, also by one that changes nothing.
  void Note(const std::string& email, const Edit& edit);

  // Those of the last SetMounts. A failure is logged.
  std::vector<KnownMount> GetMounts();
  void SetMounts(const std::vector<KnownMount>& mounts);

  // Gives `core` the user's information and session key that are stored for its token, if any.
  void LoadAccount(TSCore& core);
  // A failure of these two is logged.
  void SaveAccount(const TSCore& core);
  void ForgetAccount(const std::string& token);

 private:
  bool Open(const std::string& path);
  bool Apply(const std::string& email, const Edit& edit, bool even_unwritten);
  bool Use(const std::function<void(KeyedDatabase&)>& work);

  mutable std::mutex mutex_;
  std::unique_ptr<KeyedDatabase> database_;
  std::map<std::string, Drives> drives_;
  std::set<std::string> unwritten_;  // Whose drives are newer here than in the file.
};

}  // namespace agent
