// An account's drives, and publishing them to a team.
#include <algorithm>

#include "common/json_of.h"
#include "common/text.h"
#include "standins/server/api/api.h"

namespace server {
namespace {

JsonObject Entry(Api& api, const Drive& drive, const Account& viewer) {
  return JsonOf(
      {{"id", drive.id}, {"guid", drive.guid}, {"info", api.store.drives.Record(drive, viewer)}});
}

// Never the record: each account asks for the one that it may see.
JsonObject News(const char* op, const Drive& drive) {
  return JsonOf({{"op", op}, {"item_pk", drive.id}, {"item_guid", drive.guid}});
}

void TellViewers(Api& api, const char* op, const Drive& drive) {
  api.channels.TellAccounts([&](const Account& account) { return drive.IsSeenBy(account); },
                            News(op, drive));
}

std::string NameOf(const JsonObject& record) { return record.TextAt("mount_info/name"); }

JsonObject RecordIn(const JsonObject& body) {
  const auto record = body.Find("info");
  if (!record || NameOf(*record).empty()) throw Response::Error(400, "The drive has no name.");
  // Lists and replies wrap it, and a client that can't read one record gets no list at all.
  constexpr size_t kSpareDepth = 16;
  if (!JsonObject::Parse(std::string(kSpareDepth, '[') + record->ToText() +
                         std::string(kSpareDepth, ']'))) {
    throw Response::Error(400, "The drive is nested too deeply.");
  }
  return record->Copy();
}

void RequireFreeName(Api& api, const Account& viewer, const std::string& name) {
  for (const Drive& drive : api.store.drives.SeenBy(viewer)) {
    if (NameOf(api.store.drives.Record(drive, viewer)) == name) {
      throw Response::Error(409, "Another drive has this name.");
    }
  }
}

void RequireMaintainer(const Account& account) {
  if (!account.maintainer) throw Response::Error(403, "Only a team's maintainer may do this.");
}

Response NoSuchDrive() { return Response::Error(404, "There is no such drive."); }

// The drive that the path names, which must be the caller's own or one of a team that he maintains.
Drive ManagedDrive(Api& api, const Request& request, const Account& account) {
  const auto drive = api.store.drives.Find(ParseInteger(request.argument).value_or(0));
  if (!drive || !drive->BelongsTo(account)) throw NoSuchDrive();
  if (drive->IsTeamDrive()) RequireMaintainer(account);
  return *drive;
}

Drive ManagedTeamDrive(Api& api, const Request& request, const Account& account) {
  const Drive drive = ManagedDrive(api, request, account);
  if (!drive.IsTeamDrive()) throw Response::Error(403, "This is no team drive.");
  return drive;
}

Answer List(Api& api, const Request&, const Device& caller) {
  JsonObject list = JsonObject::GetEmptyArray();
  for (const Drive& drive : api.store.drives.SeenBy(caller.account)) {
    list.InsertArrayItem(Entry(api, drive, caller.account));
  }
  return Response::Json(JsonOf({{"list", list}}));
}

Answer Add(Api& api, const Request& request, const Device& caller) {
  const Account& account = caller.account;
  const JsonObject body = request.Json(), record = RecordIn(body);
  const std::string guid = body.TextAt("guid");
  if (guid.empty()) return Response::Error(400, "The drive has no guid.");
  const bool for_team = record.TextAt("item_type") == "team";
  if (for_team) RequireMaintainer(account);

  // A client whose first answer was lost asks again.
  const std::vector<Drive> seen = api.store.drives.SeenBy(account);
  if (const auto known = std::ranges::find(seen, guid, &Drive::guid); known != seen.end()) {
    return Response::Json(Entry(api, *known, account));
  }
  RequireFreeName(api, account, NameOf(record));
  const Drive drive = api.store.drives.Add(account, guid, record, for_team);
  TellViewers(api, "item_created", drive);
  return Response::Json(Entry(api, drive, account));
}

Answer Change(Api& api, const Request& request, const Device& caller) {
  const Account& account = caller.account;
  const auto drive =
      api.store.drives.FindSeenBy(account, ParseInteger(request.argument).value_or(0));
  if (!drive) return NoSuchDrive();
  const JsonObject record = RecordIn(request.Json());
  const bool own_copy = drive->IsTeamDrive() && !account.maintainer;
  if (!own_copy && NameOf(record) != NameOf(api.store.drives.Record(*drive, account))) {
    RequireFreeName(api, account, NameOf(record));
  }
  api.store.drives.Change(*drive, account, record);
  api.channels.TellAccounts(
      [&](const Account& other) {
        return own_copy ? other.id == account.id : drive->IsSeenBy(other);
      },
      News("item_updated", *drive));
  return Response::Json(Entry(api, *drive, account));
}

Answer Remove(Api& api, const Request& request, const Device& caller) {
  const Drive drive = ManagedDrive(api, request, caller.account);
  if (drive.published) return Response::Error(403, "The drive is published.");
  api.store.drives.Remove(drive);
  TellViewers(api, "item_removed", drive);
  api.channels.Review();
  return Response{204};
}

Answer Publish(Api& api, const Request& request, const Device& caller) {
  Drive drive = ManagedTeamDrive(api, request, caller.account);
  api.store.database.Transaction([&] { api.store.drives.Publish(drive, caller.account); });
  TellViewers(api, "team_item_published", drive);
  return Response::Json(Entry(api, drive, caller.account));
}

Answer Unpublish(Api& api, const Request& request, const Device& caller) {
  const Drive before = ManagedTeamDrive(api, request, caller.account);
  Drive drive = before;
  std::vector<FileLock> freed;
  api.store.database.Transaction([&] {
    api.store.drives.Unpublish(drive);
    freed = FreeLocks(api.store, drive, [&](const FileLock& lock) {
      return !drive.IsSeenBy(api.store.accounts.Find(lock.email).value());
    });
  });
  TellViewers(api, "team_item_unpublished", before);
  api.channels.Review();
  AnnounceLocks(api, drive, "file_unlocked", freed, caller);
  return Response::Json(Entry(api, drive, caller.account));
}

}  // namespace

void AddDriveRoutes(Api& api) {
  api.WithToken("GET", "/api/v1/drives/", List);
  api.WithToken("POST", "/api/v1/drives/", Add);
  api.WithToken("PUT", "/api/v1/drives/{}/", Change);
  api.WithToken("DELETE", "/api/v1/drives/{}/", Remove);
  api.WithToken("POST", "/api/v1/drives/{}/publish/", Publish);
  api.WithToken("DELETE", "/api/v1/drives/{}/publish/", Unpublish);
}

}  // namespace server
