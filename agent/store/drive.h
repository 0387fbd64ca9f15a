// A drive of an account, and the rules for what its record holds.
#pragma once

#include <deque>
#include <string>

#include "common/json_object.h"

namespace agent {

struct Drive {
  // Kept on this computer only.
  bool IsLocal() const { return id.ends_with("_local"); }
  std::string Name() const { return record.TextAt("mount_info/name"); }
  // The id by which the mount service knows it.
  const std::string& MountId() const { return mount_id.empty() ? id : mount_id; }

  // Replaces the record, and remembers the storage's tokens that go with the old one.
  void SetRecord(const JsonObject& newer);
  // Where `copy` holds one of those, puts the present token in its place: a storage honours a
  // refresh token once. True when it has changed `copy`.
  bool KeepNewerTokens(JsonObject& copy) const;

  std::string id;
  std::string guid;
  JsonObject record;
  bool unsent = false;                      // The server has not got this "protocol_info" yet.
  std::string mount_id;                     // An earlier id, under which it may still be mounted.
  std::deque<std::string> replaced_tokens;  // Not stored.
};

std::string NewLocalDriveId();

// `info` without what the agent adds to a mount request's "protocol_info", which holds the
// account's own secrets, and with the drive's guid for a missing "pid".
JsonObject StorableRecord(const JsonObject& info, const std::string& guid);

// The storage's tokens that a mount of the record would use, under their names.
JsonObject TokensOf(const JsonObject& record);

// The sign-in values that are marked "will_delete". They serve one mount and never leave this
// computer. Take removes them from the record; Put lays them over the record's own.
JsonObject TakeOneTimeValues(JsonObject& record);
void PutOneTimeValues(JsonObject& record, const JsonObject& values);

bool IsTeamDrive(const JsonObject& record);
bool NeedsTypedPassword(const JsonObject& record);
// Whether a team's member has yet to enter his own sign-in for this team drive.
bool LacksMembersSetUp(const JsonObject& record);

// The member of that name, which is made an empty object when it is anything else.
JsonObject ObjectIn(JsonObject& parent, const char* name);

}  // namespace agent
