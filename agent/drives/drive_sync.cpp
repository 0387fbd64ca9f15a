#include "agent/drives/drive_sync.h"

#include <algorithm>

#include "agent/base/events.h"
#include "agent/base/log.h"
#include "agent/mounts/mounter.h"
#include "agent/mounts/reconciler.h"
#include "agent/store/drive_store.h"

namespace agent {
namespace {

std::string ProtocolInfoText(const JsonObject& record) { return record["protocol_info"].ToText(); }

void Publish(const Account& account, const Drive& drive) {
  PublishDriveChanged(account.token, drive.id, drive.guid, drive.record);
}

}  // namespace

void TakeServersRecord(Drive& drive, const ServerDrive& served) {
  JsonObject record = StorableRecord(served.info, served.guid), own = drive.record;
  TakeOneTimeValues(record);
  PutOneTimeValues(record, TakeOneTimeValues(own));
  if (drive.unsent) record.Insert("protocol_info", own["protocol_info"]);
  drive.guid = served.guid;
  drive.SetRecord(record);
}

DriveSync::DriveSync(DriveStore& store, Mounter& mounter, Reconciler& reconciler)
    : store_(store), mounter_(mounter), reconciler_(reconciler) {}

AERROR DriveSync::Sync(Account& account, Told told) {
  Differences differences;
  const AERROR result = account.server_turns.Run([&] { return Exchange(account, differences); });
  for (const auto& [before, drive] : differences.changed) {
    mounter_.PassNewTokens(account, before, drive);
    if (!before.IsValid()) reconciler_.CompareSoon("poll");  // It may be mounted from earlier.
    if (told == Told::kNot) Publish(account, drive);
  }
  for (const Drive& drive : differences.gone) {
    TS_LOG(MESSAGE, kLogAgent, "Drive %s has left the list", drive.id.c_str());
    reconciler_.Adopt(account.token);
    mounter_.UnmountWithoutAsking(account.token, drive.MountId());
    store_.Note(account.Email(), [&](Drives& drives) {
      std::erase_if(drives, [&](const Drive& other) { return other.id == drive.id; });
    });
    // It could be mounted again until it was removed.
    mounter_.UnmountWithoutAsking(account.token, drive.MountId());
    if (told == Told::kNot) Publish(account, drive);
  }
  return result;
}

void DriveSync::SendUnsent(Account& account) {
  account.server_turns.Run([&] {
    std::vector<ServerDrive> list;
    if (std::ranges::none_of(store_.DrivesOf(account.Email()), &Drive::unsent)) return;
    if (account.core.GetDrives(list) != AERROR::SUCCESS) return;
    for (const ServerDrive& served : list) Send(account, served);
  });
}

AERROR DriveSync::Exchange(Account& account, Differences& differences) {
  std::vector<ServerDrive> list;
  if (const AERROR result = account.core.GetDrives(list)) return result;
  if (account.leaving) return AERROR::CANCEL;
  store_.Note(account.Email(), [&](Drives& drives) {
    for (const Drive& drive : drives) {
      const bool is_listed = std::ranges::count(list, drive.id, &ServerDrive::id) > 0;
      if (!drive.IsLocal() && !is_listed) differences.gone.push_back(drive);
    }
    for (const ServerDrive& served : list) {
      Drive* drive = FindDrive(drives, served.id);
      if (!drive) drive = &drives.emplace_back(Drive{.id = served.id});
      const JsonObject before = drive->record;
      TakeServersRecord(*drive, served);
      if (drive->record.ToText() != before.ToText())
        differences.changed.push_back({before, *drive});
    }
  });
  for (const ServerDrive& served : list) Send(account, served);
  return AERROR::SUCCESS;
}

// Into the record that the server has just given, so that another device's edit is not undone.
void DriveSync::Send(Account& account, const ServerDrive& served) {
  const auto drive = store_.Find(account.Email(), served.id);
  if (!drive || !drive->unsent) return;
  ServerDrive sent = served;
  sent.info.Insert("protocol_info", drive->record["protocol_info"]);
  if (account.core.EditDrive(sent) != AERROR::SUCCESS) return;  // The next refresh tries again.
  store_.Note(account.Email(), [&](Drives& drives) {
    Drive* stored = FindDrive(drives, served.id);
    if (stored && ProtocolInfoText(stored->record) == ProtocolInfoText(drive->record)) {
      stored->unsent = false;
    }
  });
}

bool DriveSync::TakeWriteBack(const Account& account, const JsonObject& protocol_info) {
  // Two members of a team have the same drive under the same id.
  if (protocol_info.TextAt("user_token", account.token) != account.token) return false;
  std::optional<Drive> changed;
  store_.Note(account.Email(), [&](Drives& drives) {
    const auto drive = std::ranges::find_if(drives, [&](const Drive& candidate) {
      return candidate.MountId() == protocol_info.TextAt("drive_id") &&
             candidate.record.TextAt("protocol_info/pid") == protocol_info.TextAt("pid");
    });
    if (drive == drives.end()) return;
    JsonObject record = drive->record;
    record.Insert("protocol_info", protocol_info);
    record = StorableRecord(record, drive->guid);
    drive->KeepNewerTokens(record);
    if (ProtocolInfoText(record) == ProtocolInfoText(drive->record)) return;
    drive->SetRecord(record);
    drive->unsent = !drive->IsLocal();
    changed = *drive;
  });
  if (changed) Publish(account, *changed);
  return changed && changed->unsent;
}

}  // namespace agent
