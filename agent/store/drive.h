// A drive of an account, and the rules for what its record holds.
#pragma once

#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "common/json_object.h"

namespace agent {

struct Drive {
  // What the server has yet to be told.
  enum class Unsent {
    kNothing,
    kTokens,  // This "protocol_info".
    // That the drive is this computer's: its copy there is to be deleted. That may be missing from
    // a list and appear later, when a slow server stores what it was sent long before.
    kRemoval,
  };

  // Kept on this computer only.
  bool IsLocal() const { return id.ends_with("_local"); }
  std::string Name() const { return record.TextAt("mount_info/name"); }
  // Its mount is being taken off, and none begins.
  bool IsGoingOff() const { return withdrawn || next; }

  // Replaces the record, and remembers the storage's tokens that go with the old one.
  void SetRecord(const JsonObject& newer);
  // Where `copy` holds one of those, puts the present token in its place: a storage honours a
  // refresh token once. True when it has changed `copy`.
  bool KeepNewerTokens(JsonObject& copy) const;

  // Which drive it is, from its record to its volume. It keeps that when it moves between this
  // computer and the account.
  std::string guid;
  std::string id;  // What it is called meanwhile: a number at the account, "d..._local" here.
  JsonObject record;
  Unsent unsent = Unsent::kNothing;
  // These three are not stored.
  bool withdrawn = false;  // The server no longer lists it, and it is being taken off.
  // The account's record of it, which names another storage than the one that it is mounted from.
  // It waits until that is off.
  std::optional<JsonObject> next;
  std::deque<std::string> replaced_tokens;
};

using Drives = std::vector<Drive>;

// Null when there is none with that id.
Drive* FindDrive(Drives& drives, const std::string& id);
Drive* FindDriveByGuid(Drives& drives, const std::string& guid);

// ---- The names of a user's drives differ: each is a mount point, to which programs write. ----

// By another drive than that of the guid. One that is being taken off has given its name up.
bool IsNameTaken(const Drives& drives, const std::string& name, const std::string& guid);
// When `served`, the account's newest record of it, has another name. All drives do so before any
// takes its new one: the account may have given one's name to the other.
void GiveNameUp(Drive& drive, const JsonObject& served);
// `record` is the account's newest of `drive`. Another computer may have given it a name that is
// taken here: it then goes by "Work (2)" on this one, and keeps that until somebody renames it.
void GiveFreeName(const Drives& drives, const Drive& drive, JsonObject& record);
// The user has edited the record of `before`, perhaps also its name.
void KeepAccountName(const Drive& before, JsonObject& record);
// A copy with the name that the drive has at the account.
JsonObject RecordForAccount(const JsonObject& record);

std::string NewLocalDriveId();

// `info` without what the agent adds to a mount request's "protocol_info", which holds the
// account's own secrets, and with the drive's guid for a missing "pid".
JsonObject StorableRecord(const JsonObject& info, const std::string& guid);

// The storage's tokens that a mount of the record would use, under their names.
JsonObject TokensOf(const JsonObject& record);
// What a drive can be told anew while it is mounted, under the names that its connector takes: the
// tokens, and what the user has typed to prove who he is.
JsonObject SignInOf(const JsonObject& record);

// The sign-in values that are marked "will_delete". They serve one mount and never leave this
// computer. Take removes them from the record; Put lays them over the record's own.
JsonObject TakeOneTimeValues(JsonObject& record);
void PutOneTimeValues(JsonObject& record, const JsonObject& values);

// Whether the two are of sign-ins in the browser to different accounts.
bool NamesOtherAccount(const JsonObject& record, const JsonObject& newer);
// Whether files would land elsewhere with `newer` than with `record`: on a storage of another type
// or address, as another user, or in another folder. What one of them leaves out makes no
// difference, nor do options and secrets.
bool NamesOtherStorage(const JsonObject& record, const JsonObject& newer);

bool IsTeamDrive(const JsonObject& record);
bool NeedsTypedPassword(const JsonObject& record);
// Whether a team's member has yet to enter his own sign-in for this team drive.
bool LacksMembersSetUp(const JsonObject& record);

// The member of that name, which is made an empty object when it is anything else.
JsonObject ObjectIn(JsonObject& parent, const char* name);

}  // namespace agent
