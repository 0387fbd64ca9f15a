// The drives of accounts and of teams. Who may do what is the caller's to check.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "common/json_object.h"
#include "standins/server/data/accounts.h"

namespace server {

struct Drive {
  bool IsTeamDrive() const { return !team.empty(); }
  // It is his own, or his team's.
  bool BelongsTo(const Account& viewer) const;
  // Members see a team drive only while it is published.
  bool IsSeenBy(const Account& viewer) const;

  long long id = 0;
  std::string guid;
  long long account = 0;  // Of a personal drive.
  std::string team;
  bool published = false;
};

class Drives {
 public:
  explicit Drives(KeyedDatabase& database) : database_(database) {}

  std::optional<Drive> Find(long long id) const;
  std::optional<Drive> FindSeenBy(const Account& viewer, long long id) const;
  std::vector<Drive> SeenBy(const Account& viewer) const;  // Oldest first.

  // The record as this viewer has it: for a member his own copy, or else the snapshot.
  JsonObject Record(const Drive& drive, const Account& viewer) const;

  Drive Add(const Account& owner, const std::string& guid, const JsonObject& record, bool for_team);
  // A member's change of a team drive is his own copy.
  void Change(const Drive& drive, const Account& editor, const JsonObject& record);
  // With its locks, copies and subscriptions.
  void Remove(const Drive& drive);

  // Both drop the members' copies. Each is several changes: call it inside a transaction.
  void Publish(Drive& drive, const Account& maintainer);
  void Unpublish(Drive& drive);

  // For what was published before snapshots came without them.
  void RemovePublishedDetours();

 private:
  KeyedDatabase& database_;
};

}  // namespace server
