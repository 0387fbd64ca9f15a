// Creating, opening and closing files.
#include "common/closed_folder.h"
#include "filesystem/base/bindings.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/office_rules.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/engine/operation_log.h"
#include "filesystem/item/open_lookup.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/tree/file.h"
#include "platform/open_flags.h"
#include "platform/tsfuse.h"

namespace {

bool AsksToWrite(int flags) {
  return flags & (platform::kOpenWriteOnly | platform::kOpenReadWrite | platform::kOpenAppend);
}

bool HasColon(const std::string& exact_path) {
  return GetObjectName(exact_path).find(':') != std::string_view::npos;
}

// Some services want a new file at once; with others the first one shows whether the folder takes
// any.
bool ServerTakesNewFile(File& folder, File& file) {
  if (file.server().uploads_on_create) {
    return file.Touch() == AERROR::SUCCESS;
  }
  if (!file.server().probes_writable) return true;
  if (folder.GetWritableState() == WRITABLE_STATE::NOT_PROBED) {
    const bool taken = file.Touch() == AERROR::SUCCESS;
    folder.SetWritableState(taken ? WRITABLE_STATE::WRITABLE : WRITABLE_STATE::REFUSED);
  }
  return folder.GetWritableState() == WRITABLE_STATE::WRITABLE;
}

}  // namespace

bool FileSystem::RefusesToTake(File& node, unsigned attribute) {
  if (!(node.Attributes() & attribute)) return false;
  const auto connector = node.GetProtocol();
  if (node.IsRoot() || !connector) return true;
  const auto known = std::make_shared<_FS_FILE_V2>(node.SnapshotData());
  const auto look = [connector, id = known->id, known] {
    return RefreshItem(*connector, id, known.get(), nullptr);
  };
  const AERROR result = RunInterruptibly(look, OpenLookup::kPatience).value_or(AERROR::TIMEDOUT);
  if (result != AERROR::SUCCESS || known->attr & attribute) return true;
  node.EditData([&](_FS_FILE_EXT& data) { data.attr &= ~attribute; });
  return false;
}

int FileSystem::Create(const char* path, unsigned short mode, int flags, Handle& handle,
                       const std::string& process) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, "  : %s, %d with %s", path, mode,
                platform::DescribeOpenFlags(flags).c_str());
  const std::string exact_path = ToExactPath(path);
  if (const AERROR refusal = CheckNotReserved(exact_path)) return ConvertAERROR(refusal);
  if (const int refusal = CheckNewName(path)) return refusal;
  const FolderRequest request(WatchForSilence());
  WaitRenameOverSettled(exact_path, "create", process);

  const std::string name(GetObjectName(path));
  std::shared_ptr<File> parent;
  HandleTable::Pointer opened;
  bool unanswered = false;
  AERROR result = CheckMayCreate(path, exact_path, process);
  if (result == AERROR::SUCCESS) result = AwaitNameSettled(exact_path);
  if (result == AERROR::SUCCESS) {
    result = FindPlaceForNewName(path, IsOfflineOnly(process, name), parent, &unanswered);
  }
  if (result == AERROR::SUCCESS && !IsOfflineOnly(process, name) &&
      RefusesToTake(*parent, kAttrTakesNoFiles)) {
    result = AERROR::ACCESS_DENIED;
  }
  if (result == AERROR::SUCCESS) result = CreateNewFile(*parent, name, process, opened);
  if (result == AERROR::SUCCESS) {
    // Its upload asks again, and spares what it finds.
    if (unanswered) opened->node->DoubtPlace();
    handle = EnterHandle(std::move(opened), exact_path, flags);
    negative_cache_.InvalidateExact(exact_path);
    ConfirmOperated(*parent, process, exact_path, true);
  }
  result = FolderRequest::Explain(result);
  LOG_OPERATION(result == AERROR::SUCCESS ? LOGLEVEL::DEBUG : LOGLEVEL::WARNING, __func__, process,
                "  => %s : %s", GetAERRORA(result), path);
  return ConvertAERROR(result);
}

AERROR FileSystem::CheckMayCreate(const char* path, const std::string& exact_path,
                                  const std::string& process) {
  // One's own lock must let an editor through that moves the old version aside, or deletes it.
  if (const AERROR locked = locks_.CheckPathNotLocked(exact_path, false)) {
    LOG_OPERATION(LOGLEVEL::DEBUG, "Create", process, " %s is locked. Failed to create.",
                  exact_path.c_str());
    return locked;
  }
  if (HasColon(exact_path)) return AERROR::NOT_SUPPORTED;
  return CheckMSOfficeFilePermission(path, process, 'w', 0, false);
}

AERROR FileSystem::CreateNewFile(File& parent, const std::string& name, const std::string& process,
                                 HandleTable::Pointer& handle) {
  if (!IsCacheBound()) return AERROR::ACCESS_DENIED;
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, " Create file : /%s/%s",
                parent.BuildPath('/').c_str(), name.c_str());
  _FS_FILE_V2 item = NewItem(kAttrFile, parent.server().has_wall_clock_times);
  item.name = name;
  if (IsOfflineOnly(process, name)) {
    TS_LOG(DEBUG, kLogFileSystem, "%s: Make offline only : %s", __func__, name.c_str());
    item.attr |= kAttrOfflineOnly;
  }

  const std::shared_ptr<File> node = parent.AddChild(&item);
  if (!node) return AERROR::INVALID_NAME;
  if (node->HasServerId()) return AERROR::ALREADY_EXISTS;  // A listing has just brought it.
  if (!(features_ & FF_MODIFIED_BY_WRITE)) node->SetModified();

  const bool asks_server = !node->IsOfflineOnly() && process != "finder";
  // For writing whatever the flags say: only the close of such a handle uploads the file.
  const AERROR result = asks_server && !ServerTakesNewFile(parent, *node)
                            ? AERROR::WRITE_PROTECT
                            : node->Open('w', process, handle);
  if (result == AERROR::SUCCESS) {
    node->SetLocalCreated(true);
  } else {
    parent.RemoveChild(name, true, node.get());
  }
  return result;
}

int FileSystem::Open(const char* path, int flags, unsigned long disposition, Handle& handle,
                     const std::string& process, bool office_flag) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  const std::string exact_path = ToExactPath(path);
  const char mode = AsksToWrite(flags) ? 'w' : 'r';

  std::shared_ptr<File> node;
  HandleTable::Pointer opened;
  AERROR result = CheckMayOpen(exact_path, flags, process);
  if (result == AERROR::SUCCESS && mode == 'w') result = AwaitNameSettled(exact_path);
  if (result == AERROR::SUCCESS) result = GetFile(exact_path, node);
  if (result == AERROR::SUCCESS && HasColon(exact_path)) result = AERROR::NOT_SUPPORTED;
  if (result == AERROR::SUCCESS && mode == 'w' && RefusesToTake(*node, kAttrTakesNoChanges)) {
    result = AERROR::ACCESS_DENIED;
  }
  if (result == AERROR::SUCCESS) {
    result = CheckMSOfficeFilePermission(path, process, mode, disposition, office_flag);
  }
  if (result == AERROR::SUCCESS && !IsCacheBound()) result = AERROR::ACCESS_DENIED;
  if (result == AERROR::SUCCESS) result = node->Open(mode, process, opened);
  if (result != AERROR::SUCCESS) return ConvertAERROR(result);

  if (flags & platform::kOpenTruncate && node->SetEndOfFile(opened.get(), 0) != AERROR::SUCCESS) {
    LOG_OPERATION(LOGLEVEL::ERROR, __func__, process, " SetEndOfFile failed for %s",
                  exact_path.c_str());
    CloseHandle(*opened, process);
    return ConvertAERROR(AERROR::ACCESS_DENIED);
  }
  handle = EnterHandle(std::move(opened), exact_path, flags);
  return 0;
}

AERROR FileSystem::CheckMayOpen(const std::string& exact_path, int flags,
                                const std::string& process) const {
  if (flags & platform::kOpenTruncate && !AsksToWrite(flags)) return AERROR::ACCESS_DENIED;
  if (IsHiddenMountPath(exact_path)) return AERROR::FILE_NOT_FOUND;
  // Excel opens every workbook for writing, and finds out about its owner by itself.
  if (!AsksToWrite(flags) ||
      (MSOfficeHelper::IsExcelProcess(process) && MSOfficeHelper::IsExcelFileExt(exact_path))) {
    return AERROR::SUCCESS;
  }
  const AERROR locked = locks_.CheckPathNotLocked(exact_path, false);
  if (locked != AERROR::SUCCESS) {
    LOG_OPERATION(LOGLEVEL::DEBUG, "Open", process, " %s is locked. Failed to open.",
                  exact_path.c_str());
  }
  return locked;
}

FileSystem::Handle FileSystem::EnterHandle(HandleTable::Pointer handle,
                                           const std::string& exact_path, int flags) {
  handle->path = exact_path;
  handle->opener = platform::tsfuse::RequestingPid();
  handle->open_flags = flags;
  return handles_.Add(std::move(handle));
}

HandleTable::Pointer FileSystem::FindHandle(Handle id, const char* operation,
                                            const std::string& process) const {
  HandleTable::Pointer handle = handles_.Find(id);
  if (!handle) LOG_OPERATION(LOGLEVEL::DEBUG, operation, process, " : Handle#%llu not found", id);
  return handle;
}

int FileSystem::Flush(Handle id, const std::string& process) {
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, " : Handle#%llu", id);
  const HandleTable::Pointer handle = handles_.Find(id);
  if (!handle) return 0;
  // The end of a process that it has started closes the file as well, maybe half-written.
  const bool may_upload = !uploads_stopped_ && handle->opener == platform::tsfuse::RequestingPid();
  return ConvertAERROR(handle->node->Flush(handle.get(), may_upload));
}

int FileSystem::Sync(Handle id, const std::string& process) {
  const HandleTable::Pointer handle = FindHandle(id, __func__, process);
  if (!handle) return ConvertAERROR(AERROR::INVALID_HANDLE);
  return ConvertAERROR(handle->node->Sync(handle.get(), !uploads_stopped_));
}

int FileSystem::Release(Handle& id, const std::string& process) {
  if (id == 0) return ConvertAERROR(AERROR::INVALID_HANDLE);
  const HandleTable::Pointer handle = handles_.Find(id);
  if (!handle) {
    LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process,
                  " : Handle#%llu already released (idempotent)", id);
    return 0;
  }
  // It stays in the table meanwhile: that is how an unmount finds an upload on this thread.
  const AERROR result = CloseHandle(*handle, process);
  handles_.Take(id);
  id = 0;
  return ConvertAERROR(result);
}

AERROR FileSystem::CloseHandle(_FS_HANDLE_EXT& handle, const std::string& process) {
  const AERROR result = handle.node->Cleanup(&handle);
  if (result != AERROR::SUCCESS) {
    LOG_OPERATION(LOGLEVEL::ERROR, "Release", process, " => %s : %s", GetAERRORA(result),
                  handle.node->BuildPath('/').c_str());
  }
  return result;
}
