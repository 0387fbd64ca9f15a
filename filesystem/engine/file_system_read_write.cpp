// Reading, writing and truncating through an open handle.
#include <cerrno>

#include "filesystem/base/bindings.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/office_rules.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/engine/operation_log.h"
#include "filesystem/tree/file.h"

namespace {

void WarnIfBeyondCacheLimit(FileOperation& node) {
  long long limit = 0;
  if (std::shared_lock lock(g_cache_lock); g_cache_system) limit = g_cache_system->GetLimit();
  const long long size = node.Size();
  if (node.ShouldNotifyExceededWriteCache(size, limit)) {
    if (const auto sink = node.GetFSEvent())
      sink->ExceededWriteCache(node.BuildLocalPath('/').c_str(), size);
  }
}

// Users can do something about a missing right or a full disk. All else is a failure of the drive.
int ErrorOf(AERROR result) {
  const bool is_named = result == AERROR::ACCESS_DENIED || result == AERROR::CACHE_WRITE_FAILED;
  return is_named ? ConvertAERROR(result) : -EIO;
}

}  // namespace

int FileSystem::Read(Handle id, char* buffer, unsigned long size, long long offset,
                     const std::string& process) {
  const HandleTable::Pointer handle = FindHandle(id, __func__, process);
  if (!buffer || !handle) return -EIO;

  unsigned long long done = 0;
  const AERROR result = handle->node->ReadFile(handle.get(), buffer, size, &done, offset);
  const bool failed = result != AERROR::SUCCESS && result != AERROR::HANDLE_EOF;
  TS_LOG_AT(failed ? LOGLEVEL::ERROR : LOGLEVEL::DEBUG, kLogFileSystem,
            "%s => %s : [%s] %s, offset %lld, size %zu", __func__, GetAERRORA(result),
            process.c_str(), handle->node->BuildPath('/').c_str(), offset, size);
  return failed ? ErrorOf(result) : static_cast<int>(done);
}

int FileSystem::Write(Handle id, const char* data, unsigned long size, long long offset,
                      bool appends, const std::string& process) {
  HandleTable::Pointer handle;
  if (!data || FindWriteHandle(id, __func__, process, handle) != AERROR::SUCCESS) {
    return -EIO;
  }

  FileOperation& node = *handle->node;
  unsigned long long done = 0;
  const AERROR result =
      node.WriteFile(handle.get(), data, size, &done, appends ? FileOperation::kAppend : offset);
  TS_LOG_AT(LevelOfResult(result), kLogFileSystem, "%s => %s : %s, offset %lld, size %zu", __func__,
            GetAERRORA(result), node.BuildPath('/').c_str(), offset, size);
  if (result != AERROR::SUCCESS) return ErrorOf(result);

  UploadIfOfficeLockFile(handle);
  WarnIfBeyondCacheLimit(node);
  return static_cast<int>(done);
}

// An owner file stays open as long as its document, and colleagues must see it meanwhile.
void FileSystem::UploadIfOfficeLockFile(const HandleTable::Pointer& handle) {
  using namespace MSOfficeHelper;
  if (features_ & FF_PREVENT_OFFICE_TEMP) return;
  if (!IsOfficeProcess(handle->process) && !IsFSKitProcess(handle->process)) return;
  FileOperation& node = *handle->node;
  const std::string name = node.SnapshotFilename();
  if (!IsOfficeLockFileWrite(handle->process, name, node.Size())) return;

  if (node.UploadNow() != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogFileSystem, "Failed to upload : %s", name.c_str());
    return;
  }
  TS_LOG(DEBUG, kLogFileSystem, "Write: Successfully uploaded : %s", name.c_str());
  ConfirmOperated(node, handle->process, ToExactPath(node.BuildPath('/').c_str()), true);
}

int FileSystem::Ftruncate(Handle id, long long size, bool by_name, const std::string& process) {
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, "  : Handle#%llu, %lld", id, size);
  HandleTable::Pointer handle;
  if (const AERROR result = FindWriteHandle(id, __func__, process, handle)) {
    return ConvertAERROR(result);
  }
  const AERROR result = handle->node->ftruncate(*handle, size, by_name);
  return Conclude(__func__, process, result, handle->node->BuildPath('/').c_str());
}

// A read handle is exchanged for a write handle of the same number; it stays when that fails.
AERROR FileSystem::FindWriteHandle(Handle id, const char* operation, const std::string& process,
                                   HandleTable::Pointer& handle) {
  while ((handle = FindHandle(id, operation, process))) {
    if (handle->kind == _FS_HANDLE::kWrite) return AERROR::SUCCESS;

    HandleTable::Pointer writer;
    if (const AERROR result = handle->node->Open('w', handle->process, writer)) return result;
    writer->path = handle->path;
    writer->open_flags = handle->open_flags.load();
    writer->stale = handle->stale.load();
    const bool exchanged = handles_.Replace(handle, writer);  // Unless another request was quicker.
    CloseHandle(exchanged ? *handle : *writer, process);
    LOG_OPERATION(LOGLEVEL::DEBUG, operation, process,
                  " Handle#%llu found : %s (changed to write handle)", id, handle->path.c_str());
  }
  return AERROR::INVALID_HANDLE;
}
