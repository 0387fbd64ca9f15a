#include "standins/server/data/drives.h"

#include "standins/server/data/team_records.h"

namespace server {
namespace {

std::vector<Drive> Select(KeyedDatabase& database, const std::string& condition,
                          KeyedDatabase::Values values) {
  const std::string sql =
      "SELECT id, guid, account, team, snapshot IS NOT NULL FROM drives " + condition;
  std::vector<Drive> drives;
  for (const SqlRow& row : database.Query(sql.c_str(), values)) {
    drives.push_back({row.Number(0), row.Text(1), row.Number(2), row.Text(3), row.Number(4) != 0});
  }
  return drives;
}

bool IsMemberOnly(const Drive& drive, const Account& account) {
  return drive.IsTeamDrive() && !account.maintainer;
}

}  // namespace

bool Drive::BelongsTo(const Account& viewer) const {
  return IsTeamDrive() ? team == viewer.team : account == viewer.id;
}

bool Drive::IsSeenBy(const Account& viewer) const {
  return BelongsTo(viewer) && (published || !IsMemberOnly(*this, viewer));
}

std::optional<Drive> Drives::Find(long long id) const {
  const std::vector<Drive> found = Select(database_, "WHERE id = ?", {id});
  return found.empty() ? std::nullopt : std::optional(found.front());
}

std::optional<Drive> Drives::FindSeenBy(const Account& viewer, long long id) const {
  const std::optional<Drive> drive = Find(id);
  return drive && drive->IsSeenBy(viewer) ? drive : std::nullopt;
}

std::vector<Drive> Drives::SeenBy(const Account& viewer) const {
  std::vector<Drive> drives =
      Select(database_, "WHERE account = ? OR team = ? ORDER BY id", {viewer.id, viewer.team});
  std::erase_if(drives, [&](const Drive& drive) { return !drive.IsSeenBy(viewer); });
  return drives;
}

JsonObject Drives::Record(const Drive& drive, const Account& viewer) const {
  const auto row = IsMemberOnly(drive, viewer)
                       ? database_.QueryOne(
                             "SELECT coalesce((SELECT info FROM member_copies WHERE drive = id AND"
                             " account = ?), snapshot) FROM drives WHERE id = ?",
                             {viewer.id, drive.id})
                       : database_.QueryOne("SELECT info FROM drives WHERE id = ?", {drive.id});
  JsonObject record(row.value().Text(0));
  // These are the server's own, whatever a client has stored.
  if (drive.IsTeamDrive()) {
    record.Insert("item_type", "team");
    record.Insert("is_published", drive.published);
    record.Insert("team_drive_can_unpublish", true);
  } else if (record.TextAt("item_type") == "team") {
    record.Insert("item_type", "personal");
  }
  return record;
}

Drive Drives::Add(const Account& owner, const std::string& guid, const JsonObject& record,
                  bool for_team) {
  const long long id =
      for_team ? database_.Insert("INSERT INTO drives (guid, team, info) VALUES (?, ?, ?)",
                                  {guid, owner.team, record.ToText()})
               : database_.Insert("INSERT INTO drives (guid, account, info) VALUES (?, ?, ?)",
                                  {guid, owner.id, record.ToText()});
  return Find(id).value();
}

void Drives::Change(const Drive& drive, const Account& editor, const JsonObject& record) {
  if (!IsMemberOnly(drive, editor)) {
    database_.Run("UPDATE drives SET info = ? WHERE id = ?", {record.ToText(), drive.id});
    return;
  }
  const JsonObject snapshot(
      database_.QueryOne("SELECT snapshot FROM drives WHERE id = ?", {drive.id}).value().Text(0));
  database_.Run("INSERT OR REPLACE INTO member_copies VALUES (?, ?, ?)",
                {drive.id, editor.id, MemberCopy(record, snapshot).ToText()});
}

void Drives::Remove(const Drive& drive) {
  database_.Run("DELETE FROM drives WHERE id = ?", {drive.id});
}

void Drives::Publish(Drive& drive, const Account& maintainer) {
  JsonObject record = Record(drive, maintainer);
  record.Insert("team_drive_modified", false);
  database_.Run("UPDATE drives SET info = ?, snapshot = ? WHERE id = ?",
                {record.ToText(), SnapshotForMembers(record).ToText(), drive.id});
  database_.Run("DELETE FROM member_copies WHERE drive = ?", {drive.id});
  drive.published = true;
}

void Drives::RemovePublishedDetours() {
  for (const SqlRow& drive :
       database_.Query("SELECT id, snapshot FROM drives WHERE snapshot IS NOT NULL")) {
    const JsonObject published(drive.Text(1));
    for (const SqlRow& copy : database_.Query(
             "SELECT account, info FROM member_copies WHERE drive = ?", {drive.Number(0)})) {
      JsonObject record(copy.Text(1));
      RemoveDetours(published, record);
      database_.Run("UPDATE member_copies SET info = ? WHERE drive = ? AND account = ?",
                    {record.ToText(), drive.Number(0), copy.Number(0)});
    }
    JsonObject snapshot = published.Copy();
    RemoveDetours(published, snapshot);
    database_.Run("UPDATE drives SET snapshot = ? WHERE id = ?",
                  {snapshot.ToText(), drive.Number(0)});
  }
}

void Drives::Unpublish(Drive& drive) {
  database_.Run("UPDATE drives SET snapshot = NULL WHERE id = ?", {drive.id});
  database_.Run("DELETE FROM member_copies WHERE drive = ?", {drive.id});
  drive.published = false;
}

}  // namespace server
