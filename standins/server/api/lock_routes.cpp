// File locks. On the wire "file_id" is a file's path and "file_path" its id.
#include "common/control/lock_codes.h"
#include "common/json_of.h"
#include "standins/server/api/api.h"

namespace server {
namespace {

using namespace lock_code;
constexpr int kDone = 0;

struct LockCall {
  std::string Path() const {
    const std::string path = body.TextAt("file_id");
    if (path.empty()) throw Response::Error(400, "The request names no file.");
    return path;
  }
  void Announce(const char* op, const std::vector<FileLock>& files) const {
    AnnounceLocks(api, drive, op, files, caller, body.Find("client_data").value_or(JsonObject()));
  }

  Api& api;
  const JsonObject& body;
  const Drive& drive;
  const Device& caller;  // With the guid that the request names.
};

int Lock(const LockCall& call) {
  const Device& by = call.caller;
  const FileLock lock{call.Path(),   call.body.TextAt("file_path"),
                      by.account.id, by.account.email,
                      by.guid,       by.name};
  if (!call.api.store.locks.Add(call.drive.id, lock)) return kAlreadyLocked;
  call.Announce("file_locked", {lock});
  return kDone;
}

int Unlock(const LockCall& call) {
  const auto lock = call.api.store.locks.Find(call.drive.id, call.Path());
  if (!lock) return kNotLocked;
  if (!call.body.BoolAt("force")) {
    if (lock->account != call.caller.account.id) return kLockedByOtherUser;
    if (lock->device_guid != call.caller.guid) return kLockedOnOtherDevice;
  }
  call.api.store.locks.Remove(call.drive.id, *lock);
  call.Announce("file_unlocked", {*lock});
  return kDone;
}

int UnlockDrive(const LockCall& call) {
  std::vector<FileLock> freed;
  call.api.store.database.Transaction([&] {
    freed = FreeLocks(call.api.store, call.drive, [&](const FileLock& lock) {
      return lock.account == call.caller.account.id && lock.device_guid == call.caller.guid;
    });
  });
  call.Announce("file_unlocked", freed);
  return kDone;
}

Response Result(int result) { return Response::Json(JsonOf({{"AERROR", int{result}}})); }

Response UnknownOperation() { return Response::Error(400, "There is no such operation."); }

Answer ChangeLocks(Api& api, const Request& request, Device caller) {
  const JsonObject body = request.Json();
  const std::string op = body.TextAt("op");
  const auto change = op == "file_lock"      ? Lock
                      : op == "file_unlock"  ? Unlock
                      : op == "drive_unlock" ? UnlockDrive
                                             : nullptr;
  if (!change) return UnknownOperation();
  const auto drive = api.store.drives.FindSeenBy(caller.account, body.NumberAt("drive_id"));
  if (!drive) return Result(kNoSuchDrive);
  caller.guid = body.TextAt("device_guid", caller.guid);
  return Result(change({api, body, *drive, caller}));
}

Answer ListLocks(Api& api, const Request& request, const Device& caller) {
  const JsonObject body = request.Json();
  if (body.TextAt("op") != "file_lock_list") return UnknownOperation();
  const auto drive = api.store.drives.FindSeenBy(caller.account, body.NumberAt("drive_id"));
  JsonObject files = JsonObject::GetEmptyArray();
  for (const FileLock& lock :
       drive ? api.store.locks.OfDrive(drive->id) : std::vector<FileLock>()) {
    files.InsertArrayItem(JsonOf({{"file_id", lock.path},
                                  {"file_path", lock.item_id},
                                  {"operated_by", lock.email},
                                  {"device_guid", lock.device_guid},
                                  {"device_name", lock.device_name},
                                  {"lock_owner", lock.account == caller.account.id}}));
  }
  return Response::Json(JsonOf({{"AERROR", int{drive ? kDone : kNoSuchDrive}},
                                {"number_of_files", files.GetArraySize()},
                                {"files", files}}));
}

}  // namespace

std::vector<FileLock> FreeLocks(Store& store, const Drive& drive,
                                const std::function<bool(const FileLock&)>& chosen) {
  std::vector<FileLock> locks = store.locks.OfDrive(drive.id);
  std::erase_if(locks, std::not_fn(chosen));
  for (const FileLock& lock : locks) store.locks.Remove(drive.id, lock);
  return locks;
}

void AnnounceLocks(Api& api, const Drive& drive, const char* op, const std::vector<FileLock>& files,
                   const Device& by, const JsonObject& client_data) {
  if (files.empty()) return;
  JsonObject notice = JsonOf({{"op", op},
                              {"drive_id", drive.id},
                              {"operated_by", by.account.email},
                              {"number_of_files", files.size()}});
  for (const FileLock& file : files) {
    notice["files"].InsertArrayItem(JsonOf(
        {{"file_id", file.path}, {"operated_by", by.account.email}, {"device_guid", by.guid}}));
  }
  if (client_data.IsValid()) notice.Insert("client_data", client_data);
  api.channels.TellLockListeners(drive, notice);
}

void AddLockRoutes(Api& api) {
  api.WithToken("POST", "/api/v1/filelock/", ChangeLocks);
  api.WithToken("GET", "/api/v1/filelock/", ListLocks);
}

}  // namespace server
