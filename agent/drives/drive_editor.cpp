#include "agent/drives/drive_editor.h"

#include <algorithm>

#include "agent/drives/drive_sync.h"
#include "agent/mounts/mount_table.h"
#include "agent/mounts/mounter.h"
#include "agent/store/drive_store.h"
#include "common/control/agent_codes.h"
#include "common/crypto.h"

namespace agent {
namespace {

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

void Remove(Drives& drives, const std::string& id) {
  std::erase_if(drives, [&](const Drive& drive) { return drive.id == id; });
}

// Puts `drive` in the place of the one with the id `replaced`, else at the end; it becomes what
// stands there.
void Put(Drives& drives, Drive& drive, const std::string& replaced) {
  if (drive.id != replaced) Remove(drives, drive.id);
  Drive* stored = FindDrive(drives, replaced);
  if (!stored) return drives.push_back(drive);
  if (drive.id != replaced) stored->mount_id = stored->MountId();
  stored->id = drive.id;
  // A token may have been renewed while the server was asked.
  stored->unsent = stored->KeepNewerTokens(drive.record) && !drive.IsLocal();
  stored->SetRecord(drive.record);
  drive = *stored;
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

DriveEditor::DriveEditor(DriveStore& store, const MountTable& table, Mounter& mounter)
    : store_(store), table_(table), mounter_(mounter) {}

DriveEditor::Outcome DriveEditor::Add(Account& account, const JsonObject& info, bool local) {
  if (local && IsTeamDrive(info)) return {agent_code::kBadRequest};
  Drive drive{.id = local ? NewLocalDriveId() : "", .guid = NewUUID()};
  drive.record = StorableRecord(info, drive.guid);
  if (IsNameTaken(account, drive)) return {agent_code::kNameTaken};
  const int code = local ? StoreHere(account, drive, "") : StoreAtServer(account, drive, "");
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
  if (drive.Name() != before->Name() && IsNameTaken(account, drive)) {
    return {agent_code::kNameTaken};
  }
  const int code = !to_local         ? StoreAtServer(account, drive, id)
                   : drive.IsLocal() ? StoreHere(account, drive, id)
                                     : MoveHere(account, drive);
  if (code == agent_code::kSuccess) mounter_.PassNewTokens(account, before->record, drive);
  return {code, drive.id, drive.guid};
}

int DriveEditor::Delete(Account& account, const std::string& id) {
  const auto drive = store_.Find(account.Email(), id);
  if (!drive) return agent_code::kFailed;
  if (table_.Find(account.token, drive->MountId())) return agent_code::kInTransition;
  int code = agent_code::kSuccess;
  if (!drive->IsLocal()) {
    code = account.server_turns.Run([&] { return DeleteAtServer(account, id); });
  } else if (!store_.Change(account.Email(), [&](Drives& drives) { Remove(drives, id); })) {
    code = agent_code::kFailed;
  }
  // A mount that has begun meanwhile would be one that no list shows.
  if (code == agent_code::kSuccess) mounter_.UnmountWithoutAsking(account.token, drive->MountId());
  return code;
}

int DriveEditor::SetPublished(Account& account, const std::string& id, bool published) {
  const auto drive = store_.Find(account.Email(), id);
  if (!drive) return agent_code::kFailed;
  if (drive->IsLocal()) return AERROR::ACCESS_DENIED;
  return account.server_turns.Run([&]() -> int {
    ServerDrive changed{.id = id};
    if (const AERROR result = account.core.SetPublished(changed, published)) return CodeOf(result);
    store_.Note(account.Email(), [&](Drives& drives) {
      if (Drive* stored = FindDrive(drives, id)) TakeServersRecord(*stored, changed);
    });
    return agent_code::kSuccess;
  });
}

bool DriveEditor::IsNameTaken(const Account& account, const Drive& drive) const {
  return std::ranges::any_of(store_.DrivesOf(account.Email()), [&](const Drive& other) {
    return other.id != drive.id && other.Name() == drive.Name();
  });
}

int DriveEditor::StoreHere(const Account& account, Drive& drive, const std::string& replaced) {
  const auto put = [&](Drives& drives) { Put(drives, drive, replaced); };
  return store_.Change(account.Email(), put) ? agent_code::kSuccess : agent_code::kFailed;
}

int DriveEditor::StoreAtServer(Account& account, Drive& drive, const std::string& replaced) {
  return account.server_turns.Run([&]() -> int {
    ServerDrive sent{drive.id, drive.guid, drive.record};
    const JsonObject one_time_values = TakeOneTimeValues(sent.info);
    const bool is_new = drive.id.empty() || drive.IsLocal();
    if (const AERROR result =
            is_new ? AddAtServer(account.core, sent) : account.core.EditDrive(sent)) {
      return CodeOf(result);
    }
    drive.id = sent.id;
    drive.record = StorableRecord(sent.info, drive.guid);
    PutOneTimeValues(drive.record, one_time_values);
    store_.Note(account.Email(), [&](Drives& drives) { Put(drives, drive, replaced); });
    return agent_code::kSuccess;
  });
}

int DriveEditor::MoveHere(Account& account, Drive& drive) {
  return account.server_turns.Run([&]() -> int {
    // Nothing is begun while the server is down.
    if (const AERROR result = account.core.Refresh()) return CodeOf(result);
    const std::string old_id = drive.id;
    const Drive old = store_.Find(account.Email(), old_id).value_or(drive);
    drive.id = NewLocalDriveId();
    // The new copy takes the old one's place; until the server's is gone, the next list brings that
    // one back.
    if (const int code = StoreHere(account, drive, old_id)) return code;
    const AERROR result = account.core.DeleteDrive(old_id);
    if (result == AERROR::SUCCESS || result == AERROR::FILE_NOT_FOUND) return agent_code::kSuccess;
    store_.Note(account.Email(), [&](Drives& drives) {
      // Without an answer the server's copy may be gone all the same, so the new one stays.
      if (result == AERROR::SERVER_NOT_FOUND) return drives.push_back(old);
      if (Drive* copy = FindDrive(drives, drive.id)) *copy = old;
    });
    return CodeOf(result);
  });
}

int DriveEditor::DeleteAtServer(Account& account, const std::string& id) {
  if (const AERROR result = account.core.DeleteDrive(id)) return CodeOf(result);
  store_.Note(account.Email(), [&](Drives& drives) { Remove(drives, id); });
  return agent_code::kSuccess;
}

}  // namespace agent
