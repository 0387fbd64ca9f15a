#include "agent/drives/drive_editor.h"

#include <algorithm>

#include "agent/drives/drive_sync.h"
#include "agent/mounts/mounts.h"
#include "agent/store/drive_store.h"
#include "common/control/agent_codes.h"
#include "common/crypto.h"

namespace agent {
namespace {

using Unsent = Drive::Unsent;

int CodeOf(AERROR result) {
  switch (result) {
    case AERROR::AUTH_FAILED:
      return agent_code::kNotSignedIn;
    case AERROR::FILE_NOT_FOUND:
      return agent_code::kFailed;
    case AERROR::ALREADY_EXISTS:
      return agent_code::kNameTaken;
    case AERROR::INVALID_PARAMETER:
      return agent_code::kBadRequest;
    default:
      return result;
  }
}

void Remove(Drives& drives, const std::string& guid) {
  std::erase_if(drives, [&](const Drive& drive) { return drive.guid == guid; });
}

void Put(Drives& drives, Drive& drive) {
  Drive* stored = FindDriveByGuid(drives, drive.guid);
  if (!stored) return drives.push_back(drive);
  stored->id = drive.id;
  // A token may have been renewed while the server was asked.
  const bool newer_here = stored->KeepNewerTokens(drive.record);
  stored->unsent = drive.IsLocal() ? drive.unsent : newer_here ? Unsent::kTokens : Unsent::kNothing;
  stored->SetRecord(drive.record);
  // Whatever the server's last list has said of it: this is what the user wants.
  stored->withdrawn = false;
  stored->next.reset();
  drive = *stored;
}

// A drive that has its name already keeps it, whoever else has it too.
bool MayTakeItsName(Drives drives, const Drive& drive) {
  const Drive* stored = FindDriveByGuid(drives, drive.guid);
  return (stored && stored->Name() == drive.Name()) ||
         !IsNameTaken(drives, drive.Name(), drive.guid);
}

// The server knows the guid when an earlier move has got no answer, and then gives the drive as it
// was at that time.
AERROR AddAtServer(const TSCore& core, ServerDrive& drive) {
  const JsonObject wanted = drive.info;
  if (const AERROR result = core.AddDrive(drive)) return result;
  // To a team drive's record the server adds members of its own.
  if (IsTeamDrive(wanted) || drive.info.ToText() == wanted.ToText()) return AERROR::SUCCESS;
  drive.info = wanted;
  return core.EditDrive(drive);
}

}  // namespace

DriveEditor::Outcome DriveEditor::Add(Account& account, const JsonObject& info, bool local) {
  if (local && IsTeamDrive(info)) return {agent_code::kBadRequest};
  Drive drive{.guid = NewUUID(), .id = local ? NewLocalDriveId() : ""};
  drive.record = StorableRecord(info, drive.guid);
  KeepAccountName({}, drive.record);
  const int code = local ? StoreHere(account, drive) : StoreAtServer(account, drive);
  return {code, drive.id, drive.guid};
}

DriveEditor::Outcome DriveEditor::Edit(Account& account, const std::string& id,
                                       const JsonObject& info, std::optional<bool> local) {
  const auto before = store_.Find(account.Email(), id);
  if (!before) return {agent_code::kFailed};
  const bool to_local = local.value_or(before->IsLocal());
  if (to_local && (IsTeamDrive(info) || IsTeamDrive(before->record))) {
    return {agent_code::kBadRequest};
  }
  Drive drive = *before;
  drive.record = StorableRecord(info, drive.guid);
  before->KeepNewerTokens(drive.record);
  KeepAccountName(*before, drive.record);
  // Whoever sees the record that another computer has just replaced would undo that.
  if (before->next) return {agent_code::kInTransition};
  if (NamesOtherStorage(before->record, drive.record) && mounts_.MayBeMounted(account, *before)) {
    const bool is_other_account = NamesOtherAccount(before->record, drive.record);
    return {is_other_account ? agent_code::kOtherAccount : agent_code::kInTransition};
  }
  const int code = !to_local         ? StoreAtServer(account, drive)
                   : drive.IsLocal() ? StoreHere(account, drive)
                                     : MoveHere(account, drive);
  if (code == agent_code::kSuccess) mounts_.PassNewSignIn(account, before->record, drive);
  return {code, drive.id, drive.guid};
}

int DriveEditor::Delete(Account& account, const std::string& id) {
  const auto drive = store_.Find(account.Email(), id);
  if (!drive) return agent_code::kFailed;
  if (mounts_.MayBeMounted(account, *drive)) return agent_code::kInTransition;
  int code = agent_code::kSuccess;
  if (!drive->IsLocal() || drive->unsent == Unsent::kRemoval) {
    code = account.server_turns.Run([&] { return DeleteAtServer(account, *drive); });
  } else if (!store_.Change(account.Email(),
                            [&](Drives& drives) { Remove(drives, drive->guid); })) {
    code = agent_code::kFailed;
  }
  // A mount that has begun meanwhile would be one that no list shows.
  if (code == agent_code::kSuccess) mounts_.TakeOff(account.owner_tag, drive->guid);
  return code;
}

int DriveEditor::SetPublished(Account& account, const std::string& id, bool published) {
  const auto drive = store_.Find(account.Email(), id);
  if (!drive) return agent_code::kFailed;
  if (drive->IsLocal()) return AERROR::ACCESS_DENIED;
  return account.server_turns.Run([&]() -> int {
    ServerDrive changed{.id = id};
    if (const AERROR result = account.core.SetPublished(changed, published)) return CodeOf(result);
    store_.Note(account.Email(), [&](Drives& drives) { TakeServersRecord(drives, changed); });
    return agent_code::kSuccess;
  });
}

int DriveEditor::StoreHere(const Account& account, Drive& drive) {
  bool is_free = false;
  const bool stored = store_.Change(account.Email(), [&](Drives& drives) {
    is_free = MayTakeItsName(drives, drive);
    if (is_free) Put(drives, drive);
  });
  return !is_free ? agent_code::kNameTaken : stored ? agent_code::kSuccess : agent_code::kFailed;
}

int DriveEditor::StoreAtServer(Account& account, Drive& drive) {
  return account.server_turns.Run([&]() -> int {
    if (!MayTakeItsName(store_.DrivesOf(account.Email()), drive)) return agent_code::kNameTaken;
    const Drive wanted = drive;
    ServerDrive sent{drive.id, drive.guid, RecordForAccount(drive.record)};
    const JsonObject one_time_values = TakeOneTimeValues(sent.info);
    const bool is_new = drive.id.empty() || drive.IsLocal();
    if (const AERROR result =
            is_new ? AddAtServer(account.core, sent) : account.core.EditDrive(sent)) {
      // The server may store it all the same, and then the drive would be there and here.
      if (drive.IsLocal() && result == AERROR::SERVER_NOT_FOUND) {
        store_.Note(account.Email(), [&](Drives& drives) {
          Drive* stored = FindDriveByGuid(drives, drive.guid);
          if (stored) stored->unsent = Unsent::kRemoval;
        });
      }
      return CodeOf(result);
    }
    drive.id = sent.id;
    drive.record = StorableRecord(sent.info, drive.guid);
    PutOneTimeValues(drive.record, one_time_values);
    store_.Note(account.Email(), [&](Drives& drives) {
      GiveFreeName(drives, wanted, drive.record);
      Put(drives, drive);
    });
    return agent_code::kSuccess;
  });
}

int DriveEditor::MoveHere(Account& account, Drive& drive) {
  return account.server_turns.Run([&]() -> int {
    // Nothing is begun while the server is down.
    if (const AERROR result = account.core.Refresh()) return CodeOf(result);
    const Drive before = store_.FindByGuid(account.Email(), drive.guid).value_or(drive);
    drive.id = NewLocalDriveId();
    drive.unsent = Unsent::kRemoval;
    if (const int code = StoreHere(account, drive)) return code;
    const AERROR result = account.core.DeleteDrive(before.id);
    // Without an answer the next exchange with the server deletes its copy.
    if (result == AERROR::SERVER_NOT_FOUND) return agent_code::kSuccess;
    const bool is_removed = result == AERROR::SUCCESS || result == AERROR::FILE_NOT_FOUND;
    store_.Note(account.Email(), [&](Drives& drives) {
      Drive* stored = FindDriveByGuid(drives, drive.guid);
      if (!stored) return;
      if (!is_removed) *stored = before;
      if (is_removed) stored->unsent = Unsent::kNothing;
    });
    return is_removed ? agent_code::kSuccess : CodeOf(result);
  });
}

int DriveEditor::DeleteAtServer(Account& account, const Drive& drive) {
  const AERROR result = drive.IsLocal() ? DeleteCopyAtServer(account.core, drive.guid)
                                        : account.core.DeleteDrive(drive.id);
  if (result) return CodeOf(result);
  store_.Note(account.Email(), [&](Drives& drives) { Remove(drives, drive.guid); });
  return agent_code::kSuccess;
}

}  // namespace agent
