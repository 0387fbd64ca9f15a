// The exports that list a folder or change one item.
#include <utility>

#include "browse/events.h"
#include "browse/file_record.h"
#include "browse/placement.h"
#include "browse/result.h"
#include "browse/session.h"
#include "common/http/backoff.h"
#include "common/json_of.h"
#include "common/path.h"
#include "common/protocol_call.h"

namespace tsbr {
namespace {

class ChunkedFileList final : public IFileList {
 public:
  ChunkedFileList(int64_t req_id, std::string folder_id)
      : req_id_(req_id), folder_id_(std::move(folder_id)), uploads_(folder_id_) {}

  AERROR AddFile(const _FS_FILE_V2* file) override {
    if (!file || uploads_.IsHidden(file->name)) return AERROR::SUCCESS;
    if (++count_ > kTsbrMaxListed) return AERROR::SUCCESS;
    JsonObject record = FileToJson(*file);
    if (file->parent.empty()) record.Insert("parent", folder_id_);
    pending_["files"].InsertArrayItem(record);
    if (count_ % kChunkSize == 0) Flush();
    return AERROR::SUCCESS;
  }

  void Flush() {
    if (!pending_.IsValid()) return;
    pending_.Insert("req_id", req_id_);
    EmitChunk(req_id_, pending_);
    pending_ = JsonObject();
  }

  int64_t count() const { return count_; }
  bool truncated() const { return count_ > kTsbrMaxListed; }

 private:
  static constexpr int kChunkSize = 500;

  const int64_t req_id_;
  const std::string folder_id_;
  const ListingScope uploads_;
  JsonObject pending_;
  int64_t count_ = 0;
};

// One call of a session's connector, and the answer to its failure.
class Call {
 public:
  template <class Function>
  Call(const Session& session, Function function) : session_(session) {
    IProtocol_V2& protocol = *session.protocol;
    result_ =
        CallProtocol(protocol, &message_, [&](char** msg) { return function(protocol, msg); });
  }

  bool failed() const { return result_ != AERROR::SUCCESS; }
  bool MayPass() const { return MayCallAgain(result_); }
  char* Failure(const char* default_message) const {
    return Fail(MapSessionError(session_, result_), message_.empty() ? default_message : message_,
                result_);
  }

 private:
  const Session& session_;
  std::string message_;
  AERROR result_;
};

char* OkWithFile(const _FS_FILE_V2& file) { return Ok(JsonOf({{"file", FileToJson(file)}})); }

// The answer to a look-up.
char* Found(const Session& session, AERROR result, const _FS_FILE_V2& file) {
  if (IsNotFound(result)) return Ok();
  if (result == AERROR::SUCCESS) return OkWithFile(file);
  return Fail(MapSessionError(session, result), "GetFileInfo failed", result);
}

// Most services replace what has a moved item's new name. Those that can check that while they move
// it are told to; the others are asked before, and without an answer nothing is moved.
AERROR CheckNewName(const Session& session, const _FS_FILE_V2& file, const std::string& folder,
                    _FS_FILE_V2& moved) {
  const std::string target = JoinPath(folder, moved.name);
  const ServerFiles server(*session.protocol);
  if (!server.ids_are_paths() || target == file.id) return AERROR::SUCCESS;
  _FS_FILE_V2 found;
  AERROR result;
  if (NameKey(target) == NameKey(file.id)) {
    // A server may take the two for one name, and then finds the item itself.
    result = server.FindListed(folder, moved.name, &found);
    if (result == AERROR::SUCCESS && found.id == file.id) return result;
  } else {
    moved.attr |= kAttrMustBeNew;
    result = server.Find(folder, moved.name, &found);
  }
  if (IsNotFound(result)) return AERROR::SUCCESS;
  return result == AERROR::SUCCESS ? AERROR::ALREADY_EXISTS : result;
}

// Where the server is too busy at first, somebody else may meanwhile have taken the new name.
template <class Function>
char* MoveItem(const Session& session, const _FS_FILE_V2& file, const std::string& folder,
               const std::string& name, const char* default_message, Function function) {
  for (BusyPauses pauses;;) {
    _FS_FILE_V2 moved = file;
    moved.name = name;
    if (const AERROR why = CheckNewName(session, file, folder, moved))
      return Fail(MapSessionError(session, why), "the new name is not known to be free", why);
    const Call call(session, [&](IProtocol_V2& protocol, char** msg) {
      return function(protocol, &moved, msg);
    });
    if (call.MayPass() && pauses.Wait()) continue;
    if (call.failed()) return call.Failure(default_message);
    moved.attr &= ~kAttrMustBeNew;
    moved.parent = folder;
    return OkWithFile(moved);
  }
}

}  // namespace
}  // namespace tsbr

using namespace tsbr;

char* tsbr_list(int64_t handle, const char* folder_id, int64_t req_id) {
  return Answer(__func__, [&] {
    if (!folder_id) return Fail(TSBR_INVALID_ARGUMENT, "folder_id is null");
    const SessionGuard session(handle);
    if (!session) return NoSuchSession();
    PutLeftoversRight(*session, folder_id);
    ChunkedFileList sink(req_id, folder_id);
    const Call call(*session, [&](IProtocol_V2& protocol, char** msg) {
      return protocol.GetFileList(folder_id, &sink, msg);
    });
    sink.Flush();
    if (call.failed()) return call.Failure(kTsbrListFailed);
    return Ok(JsonOf({{"count", sink.count()}, {"truncated", sink.truncated()}}));
  });
}

char* tsbr_find(int64_t handle, const char* parent_id, const char* name) {
  return Answer(__func__, [&] {
    if (!parent_id || !name) return Fail(TSBR_INVALID_ARGUMENT, "parent_id or name is null");
    const SessionGuard session(handle);
    if (!session) return NoSuchSession();
    _FS_FILE_V2 found;
    const AERROR result = ServerFiles(*session->protocol).Find(parent_id, name, &found);
    return Found(*session, result, found);
  });
}

char* tsbr_look_up(int64_t handle, const char* file_json) {
  return Answer(__func__, [&] {
    if (!file_json) return Fail(TSBR_INVALID_ARGUMENT, "file_json is null");
    const SessionGuard session(handle);
    if (!session) return NoSuchSession();
    _FS_FILE_V2 file, found;
    if (!JsonToFile(file_json, &file)) return NotAFileEntry();
    const AERROR result = ServerFiles(*session->protocol).LookUp(file.id, file.attr, &found);
    if (result == AERROR::SUCCESS) {
      file.size = found.size;
      file.mtime = found.mtime;
    }
    return Found(*session, result, file);
  });
}

char* tsbr_mkdir(int64_t handle, const char* parent_id, const char* name) {
  return Answer(__func__, [&] {
    if (!parent_id || !name) return Fail(TSBR_INVALID_ARGUMENT, "parent_id or name is null");
    const SessionGuard session(handle);
    if (!session) return NoSuchSession();
    _FS_FILE_V2 folder;
    folder.name = name;
    folder.attr = kAttrFolder;
    folder.parent = parent_id;
    const Call call(*session, [&](IProtocol_V2& protocol, char** msg) {
      return protocol.CreateDirectory(parent_id, &folder, msg);
    });
    return call.failed() ? call.Failure("CreateDirectory failed") : OkWithFile(folder);
  });
}

char* tsbr_rename(int64_t handle, const char* file_json, const char* new_name) {
  return Answer(__func__, [&] {
    if (!file_json || !new_name)
      return Fail(TSBR_INVALID_ARGUMENT, "file_json or new_name is null");
    const SessionGuard session(handle);
    if (!session) return NoSuchSession();
    _FS_FILE_V2 file;
    if (!JsonToFile(file_json, &file)) return NotAFileEntry();
    return MoveItem(*session, file, file.parent, new_name, "Rename failed",
                    [&](IProtocol_V2& protocol, _FS_FILE_V2* renamed, char** msg) {
                      return protocol.Rename(file.id.c_str(), file.parent.c_str(), renamed, msg);
                    });
  });
}

char* tsbr_move(int64_t handle, const char* file_json, const char* dest_id, const char* new_name) {
  return Answer(__func__, [&] {
    if (!file_json || !dest_id) return Fail(TSBR_INVALID_ARGUMENT, "file_json or dest_id is null");
    const SessionGuard session(handle);
    if (!session) return NoSuchSession();
    _FS_FILE_V2 file;
    if (!JsonToFile(file_json, &file)) return NotAFileEntry();
    const std::string name = new_name && *new_name ? new_name : file.name;
    const auto operation = IsDirectory(file) ? &IProtocol_V2::MoveDir : &IProtocol_V2::Move;
    return MoveItem(*session, file, dest_id, name, "Move failed",
                    [&](IProtocol_V2& protocol, _FS_FILE_V2* moved, char** msg) {
                      return (protocol.*operation)(file.id.c_str(), dest_id, moved, msg);
                    });
  });
}

char* tsbr_delete(int64_t handle, const char* file_json) {
  return Answer(__func__, [&] {
    if (!file_json) return Fail(TSBR_INVALID_ARGUMENT, "file_json is null");
    const SessionGuard session(handle);
    if (!session) return NoSuchSession();
    _FS_FILE_V2 file;
    if (!JsonToFile(file_json, &file)) return NotAFileEntry();
    std::string message;
    const AERROR result = ServerFiles(*session->protocol).Delete(file, &message);
    if (result == AERROR::SUCCESS) return Ok();
    if (result == AERROR::ALREADY_EXISTS)
      return Fail(TSBR_OTHER, "Somebody else has saved this file in the meantime.", result);
    return Fail(MapSessionError(*session, result), message.empty() ? "Delete failed" : message,
                result);
  });
}
