// Looking up, creating, moving and deleting items.
#include "common/folder_content.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/azure/answers.h"
#include "connectors/azure/blob.h"
#include "connectors/common/root_record.h"

namespace AZUREBLOB {

AERROR AzureBlob::GetFileInfo(const char* id, _FS_FILE_V2* out, char** /*msg*/) {
  if (!id || !out) return AERROR::ACCESS_VIOLATION;
  const std::string path = PathOf(id);
  if (path.empty()) {
    DescribeRoot(out);
    return AERROR::SUCCESS;
  }
  const bool folder = (out->attr & kAttrFolder) || IsContainer(path);
  _CURLRTN answer;
  if (const AERROR result = LookUp(path, folder, answer); result != AERROR::SUCCESS) return result;
  const std::string modified = answer.Succeeded() ? LastModified(answer) : seen_times_.TimeOf(path);
  out->id = path;
  if (!modified.empty()) out->atime = out->mtime = modified;
  out->size = folder ? 0 : ParseInteger(answer.Header("Content-Length")).value_or(out->size);
  return AERROR::SUCCESS;
}

AERROR AzureBlob::LookUp(const std::string& path, bool folder, _CURLRTN& answer) {
  if (!folder) return Ask("GetFileInfo", {"HEAD", path}, &answer);
  if (IsContainer(path)) {
    return Ask("GetFileInfo", {"HEAD", path, {{"restype", "container"}}}, &answer);
  }
  const AERROR marker = Ask("GetFileInfo", {"HEAD", path + "/" + kMarkerName}, &answer);
  if (marker != AERROR::FILE_NOT_FOUND) return marker;
  if (answer.Header("x-ms-error-code") == "ContainerNotFound") return marker;
  const AERROR stub = FindStub(path, &answer);
  return stub == AERROR::FILE_NOT_FOUND ? FindAnyBelow(path) : stub;
}

// `answer` is left alone unless the folder has a stub.
AERROR AzureBlob::FindStub(const std::string& path, _CURLRTN* answer) {
  _CURLRTN blob;
  const AERROR found = Ask("GetFileInfo", {"HEAD", path}, &blob);
  if (found != AERROR::SUCCESS) return found;
  const bool stub = blob.Header(kStubHeader) == "true" && blob.Header("Content-Length") == "0";
  if (!stub) return AERROR::FILE_NOT_FOUND;  // a file of that name
  if (answer) *answer = std::move(blob);
  return AERROR::SUCCESS;
}

// One that exists is as good. Never replaces a file.
AERROR AzureBlob::MakeStub(const std::string& path) {
  const Request put = {
      "PUT",
      path,
      {},
      {{"If-None-Match", "*"}, {"x-ms-blob-type", "BlockBlob"}, {kStubHeader, "true"}}};
  if (Ask("CreateDirectory", put) == AERROR::SUCCESS) return AERROR::SUCCESS;
  return FindStub(path) == AERROR::SUCCESS ? AERROR::SUCCESS : AERROR::FAILED;
}

AERROR AzureBlob::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  if (!parent || !record) return AERROR::ACCESS_VIOLATION;
  const ExplainRefusals explain(msg);
  if (!IsStorable(record->name)) return AERROR::INVALID_NAME;
  const std::string path = PathIn(parent, record->name);
  _CURLRTN answer;
  const AERROR result = MakeFolder(path, answer);
  if (result == AERROR::SUCCESS) DescribeNew(path, kAttrFolder, answer, record);
  return NotFoundAsFailure(result);
}

AERROR AzureBlob::MakeFolder(const std::string& path, _CURLRTN& answer) {
  if (IsContainer(path)) return AERROR::FAILED;  // a drive makes no containers
  return Ask("CreateDirectory",
             {"PUT", path + "/" + kMarkerName, {}, {{"x-ms-blob-type", "BlockBlob"}}}, &answer);
}

AERROR AzureBlob::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  return record->attr & kAttrFolder ? MoveDir(id, folder, record, msg)
                                    : Move(id, folder, record, msg);
}

AERROR AzureBlob::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  if (!id || !folder || !record || record->name.empty()) return AERROR::ACCESS_DENIED;
  if (!IsStorable(record->name)) return AERROR::INVALID_NAME;
  const std::string from = PathOf(id), to = PathIn(folder, record->name);
  if (IsContainer(from) || IsContainer(to)) return AERROR::ACCESS_DENIED;
  const ExplainRefusals explain(msg);
  const AERROR moved = MoveObject(Objects(), {from}, to);
  if (moved != AERROR::SUCCESS) return NotFoundAsFailure(moved);
  record->id = to;
  record->parent = PathOf(folder);
  record->attr = kAttrFile;
  return GetFileInfo(to.c_str(), record, msg) == AERROR::SUCCESS ? AERROR::SUCCESS : AERROR::FAILED;
}

AERROR AzureBlob::MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  if (!IsStorable(record->name)) return AERROR::INVALID_NAME;
  const std::string from = PathOf(id), to = PathIn(folder, record->name);
  // A container can be neither renamed nor made of a folder.
  if (from != to && (IsContainer(from) || IsContainer(to))) return AERROR::ACCESS_DENIED;
  const ExplainRefusals explain(msg);
  const AERROR moved = from == to ? AERROR::SUCCESS : MoveFolder(from, to);
  if (moved != AERROR::SUCCESS) return NotFoundAsFailure(moved);
  record->id = to;
  record->attr = kAttrFolder;
  record->size = 0;
  return AERROR::SUCCESS;
}

AERROR AzureBlob::MoveFolder(const std::string& from, const std::string& to) {
  AERROR result = FindStub(from);
  if (result == AERROR::SUCCESS) result = MakeStub(to);
  if (result != AERROR::SUCCESS && result != AERROR::FILE_NOT_FOUND) return result;
  result = MoveTree(Objects(), from + "/", to + "/");
  return result == AERROR::SUCCESS ? RemoveStub(from) : result;
}

AERROR AzureBlob::RemoveStub(const std::string& path) {
  AERROR result = FindStub(path);
  if (result == AERROR::SUCCESS) result = Ask("Delete", {"DELETE", path});
  return result == AERROR::FILE_NOT_FOUND ? AERROR::SUCCESS : result;
}

AERROR AzureBlob::Delete(_FS_FILE_V2* record, char** msg) {
  if (!record) return AERROR::ACCESS_VIOLATION;
  const ExplainRefusals explain(msg);
  const std::string path = PathOf(record->id);
  if (path.empty()) return AERROR::ACCESS_DENIED;
  return NotFoundAsFailure(Ask("Delete", DeleteRequest(path, record->attr & kAttrFolder)));
}

AzureBlob::Request AzureBlob::DeleteRequest(const std::string& path, bool /*folder*/) const {
  if (IsContainer(path)) return {"DELETE", path, {{"restype", "container"}}};
  return {"DELETE", path};
}

AERROR AzureBlob::DeleteDirectory(_FS_FILE_V2* record, char** msg) {
  if (!record) return AERROR::ACCESS_VIOLATION;
  const ExplainRefusals explain(msg);
  const std::string path = PathOf(record->id);
  if (path.empty()) return AERROR::ACCESS_DENIED;
  return NotFoundAsFailure(DeleteFolder(path, GoesWithContent(*record)));
}

// A container is emptied, and stays.
AERROR AzureBlob::DeleteFolder(const std::string& path, bool with_content) {
  const AERROR result = DeleteTree(Objects(), path + "/", with_content);
  return result == AERROR::SUCCESS && !IsContainer(path) ? RemoveStub(path) : result;
}

// Paths are taken as they are here: without its last "/" another tool's marker would be the file of
// the folder's name.
ObjectStore AzureBlob::Objects() {
  return {
      .list = std::bind_front(&AzureBlob::GetFilesAtOnce, this),
      .copy =
          [this](const StoredObject& source, const std::string& target) {
            const std::string name = get_file_name(source.path);
            const bool stub = source.marker && !name.empty() && name != kMarkerName;
            if (stub) return MakeStub(target);
            return source.marker ? Copy(source.path, target) : CopyFile(source.path, target);
          },
      .remove =
          [this](const StoredObject& object) {
            Request request = {"DELETE", object.path};
            const bool has_condition = TakesConditions() && !object.version.empty();
            if (has_condition) request.headers.emplace("If-Match", object.version);
            _CURLRTN answer;
            const AERROR result = Ask("Delete", request, &answer);
            if (SaysNameIsTaken(answer)) return AERROR::ALREADY_EXISTS;
            const bool undecided =
                answer.code != CURLE_OK || http::ClassOf(answer.status) == http::k5xx;
            return undecided && result != AERROR::RETRY ? AERROR::TIMEDOUT : result;
          },
      .look_up =
          [this](const StoredObject& object) {
            return Ask("Move", {"HEAD", object.path});
          },
      .checksum = std::bind_front(&AzureBlob::ChecksumOf, this),
      .version =
          [this](const std::string& path, std::string& version) {
            _CURLRTN answer;
            const AERROR result = Ask("Move", {"HEAD", path}, &answer);
            version = answer.Header("ETag");
            return result;
          },
      .compares_versions = TakesConditions(),
      .undo_copy = true,
  };
}

}  // namespace AZUREBLOB
