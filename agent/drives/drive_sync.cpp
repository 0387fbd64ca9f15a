#include "agent/drives/drive_sync.h"

#include <algorithm>

#include "agent/base/events.h"
#include "agent/base/log.h"
#include "agent/mounts/mounts.h"
#include "agent/store/drive_store.h"
#include "common/guarded.h"

namespace agent {
namespace {

using Unsent = Drive::Unsent;

std::string ProtocolInfoText(const JsonObject& record) { return record["protocol_info"].ToText(); }

// A server that knows none of the drives that it gave us has lost them. Those that it refuses to
// one who has signed out are deleted before.
void KeepWhatTheServerHasLost(Drives& drives, const std::vector<ServerDrive>& list) {
  const auto is_known = [&](const Drive& drive) {
    return !drive.IsLocal() && std::ranges::count(list, drive.id, &ServerDrive::id) > 0;
  };
  if (std::ranges::any_of(drives, is_known)) return;
  for (Drive& drive : drives) {
    if (!drive.IsLocal() && !IsTeamDrive(drive.record)) drive.id = NewLocalDriveId();
  }
}

void Publish(const Account& account, const Drive& drive) {
  PublishDriveChanged(account.token, drive.id, drive.guid, drive.record);
}

}  // namespace

Drive& TakeServersRecord(Drives& drives, const ServerDrive& served) {
  Drive* drive = FindDrive(drives, served.id);
  if (!drive) drive = &drives.emplace_back(Drive{.guid = served.guid, .id = served.id});
  JsonObject record = StorableRecord(served.info, served.guid), own = drive->record;
  TakeOneTimeValues(record);
  if (NamesOtherStorage(own, record)) {
    drive->unsent = Unsent::kNothing;  // Those tokens are the old one's.
  } else {
    PutOneTimeValues(record, TakeOneTimeValues(own));
    if (drive->unsent == Unsent::kTokens) record.Insert("protocol_info", own["protocol_info"]);
  }
  GiveFreeName(drives, *drive, record);
  drive->SetRecord(record);
  return *drive;
}

AERROR DeleteCopyAtServer(const TSCore& core, const std::string& guid) {
  std::vector<ServerDrive> list;
  if (const AERROR result = core.GetDrives(list)) return result;
  const auto copy = std::ranges::find(list, guid, &ServerDrive::guid);
  if (copy == list.end()) return AERROR::SUCCESS;
  const AERROR result = core.DeleteDrive(copy->id);
  return result == AERROR::FILE_NOT_FOUND ? AERROR::SUCCESS : result;
}

AERROR DriveSync::Sync(const AccountPtr& account, Told told, const Holder& holder) {
  Differences differences;
  const AERROR result = account->server_turns.Run([&] { return Exchange(*account, differences); });
  for (const auto& [before, drive] : differences.changed) {
    mounts_.PassNewSignIn(*account, before, drive);
    if (!before.IsValid()) mounts_.CompareSoon("poll");  // It may be mounted from earlier.
    if (told == Told::kNot) Publish(*account, drive);
  }
  // Its server may hang, and other news must not wait for that.
  for (const Drive& drive : differences.gone) {
    RunDetached(kLogAgent, "withdraw",
                [this, account, drive, told, holder] { Withdraw(*account, drive, told); });
  }
  for (const Drive& drive : differences.moved) {
    RunDetached(kLogAgent, "mount anew",
                [this, account, drive, told, holder] { MountAnew(*account, drive, told); });
  }
  return result;
}

std::optional<Mount> DriveSync::TakeOff(const Account& account, const Drive& drive) {
  // A mount that the agent has yet to hear of would be one that no list shows.
  mounts_.Adopt(account.owner_tag);
  mounts_.table().AwaitAdoption(account.owner_tag);
  const auto mount = mounts_.Find(account, drive);
  // The server may take it back while uploads run.
  const auto may_stay = [&] {
    const auto now = store_.FindByGuid(account.Email(), drive.guid);
    return now && !now->IsGoingOff();
  };
  return mounts_.TakeOff(account.owner_tag, drive.guid, Deadline::Never(), may_stay) ? mount
                                                                                     : std::nullopt;
}

void DriveSync::Withdraw(const Account& account, const Drive& drive, Told told) {
  TS_LOG(MESSAGE, kLogAgent, "Drive %s has left the list", drive.id.c_str());
  TakeOff(account, drive);
  store_.Note(account.Email(), [&](Drives& drives) {
    std::erase_if(drives, [&](const Drive& other) {
      return other.guid == drive.guid && other.withdrawn;  // It may have come back meanwhile.
    });
  });
  if (told == Told::kNot) Publish(account, drive);
}

void DriveSync::MountAnew(const Account& account, const Drive& drive, Told told) {
  TS_LOG(MESSAGE, kLogAgent, "Drive %s has got another storage", drive.id.c_str());
  const auto mount = TakeOff(account, drive);
  store_.Note(account.Email(), [&](Drives& drives) {
    Drive* stored = FindDriveByGuid(drives, drive.guid);
    if (!stored || !stored->next) return;
    const ServerDrive served{stored->id, stored->guid, *stored->next};
    stored->next.reset();
    TakeServersRecord(drives, served);
  });
  const auto now = store_.FindByGuid(account.Email(), drive.guid);
  if (!now) return;
  if (told == Told::kNot) Publish(account, *now);
  if (!mount || mount->needed_one_time_values || NeedsTypedPassword(now->record)) return;
  // Unless the last interface has quit meanwhile.
  mounts_.Connect(account, *now, mount->path, {}, /*for_start=*/true);
}

void DriveSync::SendUnsent(Account& account) {
  account.server_turns.Run([&] {
    std::vector<ServerDrive> list;
    const auto is_unsent = [](const Drive& drive) { return drive.unsent != Unsent::kNothing; };
    if (std::ranges::none_of(store_.DrivesOf(account.Email()), is_unsent)) return;
    if (account.core.GetDrives(list) != AERROR::SUCCESS) return;
    for (const ServerDrive& served : list) Send(account, served);
  });
}

AERROR DriveSync::Exchange(Account& account, Differences& differences) {
  std::vector<ServerDrive> list;
  if (const AERROR result = account.core.GetDrives(list)) return result;
  if (account.leaving) return AERROR::CANCEL;
  const bool is_new = account.is_new.exchange(false);
  store_.Note(account.Email(), [&](Drives& drives) {
    if (is_new) KeepWhatTheServerHasLost(drives, list);
    for (Drive& drive : drives) {
      if (drive.IsLocal()) continue;
      const bool was_withdrawn = drive.withdrawn;
      drive.withdrawn = std::ranges::count(list, drive.id, &ServerDrive::id) == 0;
      const auto same = std::ranges::find(list, drive.guid, &ServerDrive::guid);
      // Another computer had it for itself meanwhile.
      if (drive.withdrawn && same != list.end() && !FindDrive(drives, same->id)) {
        drive.id = same->id;
        drive.withdrawn = false;
        differences.changed.push_back({drive.record, drive});
      }
      if (drive.withdrawn && !was_withdrawn) differences.gone.push_back(drive);
    }
    for (const ServerDrive& served : list) {
      Drive* drive = FindDrive(drives, served.id);
      if (drive && !MustWait(account, *drive, served, differences)) GiveNameUp(*drive, served.info);
    }
    for (const ServerDrive& served : list) {
      const Drive* here = FindDriveByGuid(drives, served.guid);
      if (here && here->IsLocal()) continue;  // It is one drive, and not listed twice.
      const Drive* known = FindDrive(drives, served.id);
      if (known && known->next) continue;
      const JsonObject before = known ? known->record : JsonObject();
      const Drive& drive = TakeServersRecord(drives, served);
      if (drive.record.ToText() != before.ToText()) differences.changed.push_back({before, drive});
    }
  });
  AERROR result = AERROR::SUCCESS;
  for (const ServerDrive& served : list) {
    if (const AERROR failure = Send(account, served)) result = failure;
  }
  return result;
}

bool DriveSync::MustWait(const Account& account, Drive& drive, const ServerDrive& served,
                         Differences& differences) const {
  const bool waits_already = drive.next.has_value();
  drive.next.reset();
  // No mount can begin with the older record meanwhile: it reads the list, which is locked.
  if (!NamesOtherStorage(drive.record, served.info) || !mounts_.MayBeMounted(account, drive)) {
    return false;
  }
  drive.next = served.info;
  if (!waits_already) differences.moved.push_back(drive);
  return true;
}

// Into the record that the server has just given, so that another device's edit is not undone; and
// never the tokens of one storage into the record of another.
AERROR DriveSync::Send(Account& account, const ServerDrive& served) {
  const auto drive = store_.FindByGuid(account.Email(), served.guid);
  if (!drive || drive->unsent == Unsent::kNothing) return AERROR::SUCCESS;
  const bool is_removal = drive->unsent == Unsent::kRemoval;
  if (!is_removal && NamesOtherStorage(drive->record, served.info)) return AERROR::SUCCESS;
  ServerDrive sent = served;
  sent.info.Insert("protocol_info", drive->record["protocol_info"]);
  const AERROR result =
      is_removal ? account.core.DeleteDrive(served.id) : account.core.EditDrive(sent);
  if (result != AERROR::SUCCESS && result != AERROR::FILE_NOT_FOUND) return result;
  store_.Note(account.Email(), [&](Drives& drives) {
    Drive* stored = FindDriveByGuid(drives, served.guid);
    if (stored && stored->unsent == drive->unsent &&
        (is_removal || ProtocolInfoText(stored->record) == ProtocolInfoText(drive->record))) {
      stored->unsent = Unsent::kNothing;
    }
  });
  return AERROR::SUCCESS;
}

bool DriveSync::TakeWriteBack(const Account& account, const JsonObject& protocol_info) {
  // Two members of a team have the same drive.
  if (protocol_info.TextAt("user_token", account.token) != account.token) return false;
  std::optional<Drive> changed;
  store_.Note(account.Email(), [&](Drives& drives) {
    Drive* drive = FindDriveByGuid(drives, protocol_info.TextAt("drive_guid"));
    if (!drive || drive->record.TextAt("protocol_info/pid") != protocol_info.TextAt("pid")) return;
    JsonObject record = drive->record;
    record.Insert("protocol_info", protocol_info);
    record = StorableRecord(record, drive->guid);
    drive->KeepNewerTokens(record);
    if (ProtocolInfoText(record) == ProtocolInfoText(drive->record)) return;
    drive->SetRecord(record);
    if (!drive->IsLocal()) drive->unsent = Unsent::kTokens;
    changed = *drive;
  });
  if (changed) Publish(account, *changed);
  return changed && changed->unsent == Unsent::kTokens;
}

}  // namespace agent
