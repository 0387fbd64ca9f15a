// What of a team drive's record reaches the team's members. Records are JSON objects; whatever is
// inside them may be of any kind.
#pragma once

#include "common/json_object.h"

namespace server {

// The maintainer's record as the members get it: without his credentials, unless he shares them,
// and without what decides through whom, and to whom, a member's connection leads.
JsonObject SnapshotForMembers(const JsonObject& record);

// Through the maintainer's proxy, and with any certificate, he could read what the members send,
// and with it the passwords that they enter for the drive. Takes both out of a member's record;
// what the member has chosen himself stays.
void RemoveDetours(const JsonObject& maintainers, JsonObject& record);

// A member's own record, with what is not his to change taken from the snapshot.
JsonObject MemberCopy(const JsonObject& record, const JsonObject& snapshot);

}  // namespace server
