// What others report: changes made on the server, and the team's file locks.
#include "filesystem/base/exact_path.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/engine/operation_log.h"
#include "filesystem/tree/file.h"

AERROR FileSystem::Added(const char* parent_id, const _FS_FILE_V2* file) {
  if (!parent_id || !file) return AERROR::INVALID_PARAMETER;
  if (const std::shared_ptr<File> parent = File::GetFileFromHash(parent_id)) {
    parent->Added(file);
  } else {
    TS_LOG(DEBUG, kLogFileSystem, "%s : Parent file object not found [%s]", __func__, parent_id);
  }
  return AERROR::SUCCESS;
}

AERROR FileSystem::Removed(const char* parent_id, const char*, char, const char* id,
                           const char* name) {
  if (parent_id) {
    if (const auto parent = File::GetFileFromHash(parent_id)) return parent->Removed(id, name);
    TS_LOG(DEBUG, kLogFileSystem, "%s : Parent file object not found [%s]. Lookup file object.",
           __func__, parent_id);
  }
  if (!id) return AERROR::FAILED;
  const std::shared_ptr<File> node = File::GetFileFromHash(id);
  if (!node) {
    TS_LOG(DEBUG, kLogFileSystem, "%s : File object not found [%s]", __func__, id);
    return AERROR::FAILED;
  }
  if (const std::shared_ptr<File> parent = node->GetParent()) return parent->Removed(id, name);
  TS_LOG(DEBUG, kLogFileSystem, "%s : Parent file object not found [%s] from file object.",
         __func__, id);
  return AERROR::FAILED;
}

AERROR FileSystem::Changed(const char* id, const _FS_FILE_V2* file) {
  if (!id || !file) return AERROR::INVALID_PARAMETER;
  if (const std::shared_ptr<File> node = File::GetFileFromHash(id)) node->Changed(file);
  return AERROR::SUCCESS;
}

AERROR FileSystem::Refresh(const char* id) {
  if (!id) return AERROR::INVALID_PARAMETER;
  if (const std::shared_ptr<File> node = File::GetFileFromHash(id)) node->Refresh();
  return AERROR::SUCCESS;
}

void FileSystem::RefreshFolder(const char* path) {
  if (!path) return;
  std::shared_ptr<File> folder;
  AERROR result = GetFile(ToExactPath(path), folder);
  if (result == AERROR::SUCCESS) result = folder->RefreshFolder();
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, __func__, " => %s : %s", GetAERRORA(result), path);
}

AERROR FileSystem::FileLock(const char* path, std::string operated_by, bool by_self) {
  if (!path) return AERROR::INVALID_PARAMETER;
  locks_.Lock(ToExactPath(path), std::move(operated_by), by_self);
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, __func__, " => %s : %s", GetAERRORA(AERROR::SUCCESS),
                path);
  return AERROR::SUCCESS;
}

AERROR FileSystem::FileUnlock(const char* path, std::string, bool by_self, bool force) {
  if (!path) return AERROR::INVALID_PARAMETER;
  const AERROR result = locks_.Unlock(ToExactPath(path), by_self, force);
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, __func__, " => %s : %s", GetAERRORA(result), path);
  return result;
}

std::optional<std::string> FileSystem::FindOtherLockHolder(const std::string& path) {
  return locks_.FindOtherHolder(ToExactPath(path.c_str()));
}
