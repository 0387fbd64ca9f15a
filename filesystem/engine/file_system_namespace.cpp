// Folders, deleting, and what else is done to a name.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

#include "common/protocol_call.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/office_rules.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/engine/operation_log.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/tree/file.h"

namespace {

constexpr unsigned long kSmallBlock = 64 << 10;
constexpr unsigned long kLargeBlock = 1 << 20;
// From here on the count of 4 KiB blocks no longer fits into 31 bits.
constexpr unsigned long long kLargeStorage = 0x7FFFFFFFULL << 12;
constexpr unsigned long kFileCount = 1 << 20;

}  // namespace

bool FileSystem::IsSilent(platform::AwakeClock::time_point since) {
  return WatchForSilence(since)() == Silence::kTooLong;
}

std::function<Silence()> FileSystem::WatchForSilence(platform::AwakeClock::time_point since) const {
  return [protocols = GetProtocols(), since] {
    Silence least = protocols->empty() ? Silence::kNone : Silence::kTooLong;
    for (const _FS_PROTOCOL& one : *protocols) {
      const auto choose = [root = one.root] { return root->ItemToAskFor(); };
      least = std::min(least, ServerReturn::Instance().Listen(one.connector, choose, since));
    }
    return least;
  };
}

int FileSystem::MakeNode(const char*, unsigned short, int, const std::string&) {
  return ConvertAERROR(AERROR::NOT_SUPPORTED);
}

int FileSystem::MakeDir(const char* path, unsigned short mode, const std::string& process) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, "  : %s, mode: %08x", path, mode);
  const std::string exact_path = ToExactPath(path);
  if (const AERROR refusal = CheckNotReserved(exact_path)) return ConvertAERROR(refusal);
  if (const int refusal = CheckNewName(path)) return refusal;

  const FolderRequest request(WatchForSilence());
  std::shared_ptr<File> parent;
  AERROR result = FindPlaceForNewName(path, false, parent);
  if (result == AERROR::SUCCESS) {
    result = parent->CreateDirectory(std::string(GetObjectName(path)));
    // The server may have it all the same, from this call or from a colleague.
    if (result != AERROR::SUCCESS) parent->listing().Refresh();
  }
  if (result == AERROR::SUCCESS) {
    negative_cache_.InvalidateExact(exact_path);
    ConfirmOperated(*parent, process, exact_path, true);
  }
  return Conclude(__func__, process, result, path);
}

int FileSystem::CheckNewName(const char* path) const {
  if (GetObjectName(path).size() > kLongestName) return -ENAMETOOLONG;
  const auto protocols = GetProtocols();
  for (const _FS_PROTOCOL& one : *protocols) {
    if (const int refusal = one.root->server().CheckNewPath(path)) return refusal;
  }
  return 0;
}

AERROR FileSystem::CheckNotReserved(const std::string& exact_path) {
  if (IsMountTrashPath(exact_path)) return AERROR::ACCESS_DENIED;
  return IsHiddenMountPath(exact_path) ? AERROR::CAN_NOT_MAKE : AERROR::SUCCESS;
}

AERROR FileSystem::FindPlaceForNewName(const char* path, bool stays_local,
                                       std::shared_ptr<File>& parent, bool* unanswered) {
  const std::string exact_path = ToExactPath(path);
  std::shared_ptr<File> existing;
  AERROR result = GetFile(exact_path, existing);
  if (result == AERROR::SUCCESS) result = AERROR::ALREADY_EXISTS;
  // After a failed listing the name may well be taken on the server.
  if (IsNotFound(result)) result = GetParent(exact_path, parent);
  if (result == AERROR::SUCCESS && !stays_local) {
    // A new file can be kept here until the server answers, a folder can't.
    result = parent->CheckUnlistedName(std::string(GetObjectName(path)),
                                       unanswered ? kForWhatIsKnown : Patience());
    if (unanswered && result == AERROR::TIMEDOUT) {
      *unanswered = true;
      result = AERROR::SUCCESS;
    }
  }
  if (result == AERROR::ALREADY_EXISTS) {  // Or the caller would go on missing it.
    negative_cache_.InvalidateExact(exact_path);
  }
  return result;
}

int FileSystem::OpenDir(const char* path, const std::string&) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  const std::string exact_path = ToExactPath(path);
  if (IsHiddenMountPath(exact_path)) return ConvertAERROR(AERROR::FILE_NOT_FOUND);
  std::shared_ptr<File> node;
  if (const AERROR result = GetFile(exact_path, node)) return ConvertAERROR(result);
  return ConvertAERROR(node->IsFolder() ? AERROR::SUCCESS : AERROR::OPEN_FAILED);
}

// An open folder holds nothing here.
int FileSystem::ReleaseDir(const char* path, const std::string&) {
  return path ? 0 : ConvertAERROR(AERROR::INVALID_PARAMETER);
}

int FileSystem::ReadDir(const char*, const std::string&, RowCallback) {
  return ConvertAERROR(AERROR::NOT_SUPPORTED);
}

int FileSystem::ReadDir(void* buffer, const char* path, const std::string& process,
                        DirFiller filler) {
  if (!buffer) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  return ReadFolder(__func__, path, process,
                    [&](File& folder) { return folder.readdir(buffer, filler); });
}

int FileSystem::ReadDirFuse(void* buffer, const char* path, const std::string& process,
                            DirFiller filler) {
  if (!buffer) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  return ReadFolder(__func__, path, process,
                    [&](File& folder) { return folder.readdir_fuse(buffer, filler); });
}

int FileSystem::ReadFolder(const char* operation, const char* path, const std::string& process,
                           const std::function<AERROR(File&)>& read) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  LOG_OPERATION(LOGLEVEL::DEBUG, operation, process, "  : %s", path);
  const std::string exact_path = ToExactPath(path);

  AERROR result = AERROR::FILE_NOT_FOUND;
  const auto protocols = AwaitProtocols();
  for (const _FS_PROTOCOL& protocol : *protocols) {
    std::shared_ptr<File> folder;
    const AERROR found = GetFileFromProtocol(exact_path, protocol.root, folder, false);
    if (IsNotFound(found)) continue;
    result = found == AERROR::SUCCESS ? read(*folder) : found;
    if (result != AERROR::SUCCESS) break;
  }
  // The C library takes ENOENT for the end of the folder, which would then look empty.
  if (result == AERROR::FILE_NOT_FOUND && exact_path.empty()) result = AERROR::FAILED;
  return Conclude(operation, process, result, path);
}

int FileSystem::Unlink(const char* path, const std::string& process) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, "  : %s", path);
  const std::string exact_path = ToExactPath(path);
  if (IsHiddenMountPath(exact_path)) return ConvertAERROR(AERROR::FILE_NOT_FOUND);

  const FolderRequest request(WatchForSilence());
  std::shared_ptr<File> node;
  AERROR result = locks_.CheckPathNotLocked(exact_path, false);
  if (result != AERROR::SUCCESS) {
    LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, " %s is locked. Failed to delete.",
                  exact_path.c_str());
  } else {
    result = AwaitNameSettled(exact_path);
  }
  if (result == AERROR::SUCCESS) result = GetFile(exact_path, node);
  // The kernel may still take the name for the file that it was a moment ago.
  if (result == AERROR::SUCCESS && node->IsFolder()) return -EISDIR;
  std::string why;
  if (result == AERROR::SUCCESS) result = DeleteNode(*node, exact_path, process, &why);
  return Conclude(__func__, process, result, path, why);
}

int FileSystem::RemoveDir(const char* path, const std::string& process) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  const std::string exact_path = ToExactPath(path);
  if (IsHiddenMountPath(exact_path)) return ConvertAERROR(AERROR::FILE_NOT_FOUND);
  // Only an empty folder goes: one's own lock in it is that of a file that has just been deleted.
  if (const AERROR locked = locks_.IsLockedFileInFolder(exact_path, false)) {
    LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, " %s is locked. Failed to delete.",
                  exact_path.c_str());
    return Conclude(__func__, process, locked, path);
  }

  const FolderRequest request(WatchForSilence());
  std::shared_ptr<File> folder;
  AERROR result = GetFile(exact_path, folder);
  if (result != AERROR::SUCCESS) return Conclude(__func__, process, result, path);
  if (!folder->IsFolder()) return -ENOTDIR;
  if (folder->HasPendingDescendantUpload()) {
    LOG_OPERATION(LOGLEVEL::ERROR, __func__, process,
                  " %s has pending descendant uploads -- delete blocked.", exact_path.c_str());
    return ConvertAERROR(AERROR::DIR_NOT_EMPTY);
  }

  // Many services delete a folder with all that is in it.
  std::string why;
  const UploadWaitBudget budget(GetConfig().upload_drain_timeout);
  result = folder->ConfirmEmpty();
  if (result == AERROR::SUCCESS) {
    result = DeleteNode(*folder, exact_path, process, &why);
  } else if (result != AERROR::DIR_NOT_EMPTY) {
    TS_LOG(
        ERROR, kLogFileSystem,
        "%s: ReadDir failed with %d -- refusing delete, cannot confirm the directory is empty: %s",
        __func__, ConvertAERROR(result), path);
  }
  return Conclude(__func__, process, result, path, why);
}

AERROR FileSystem::DeleteNode(File& node, const std::string& exact_path, const std::string& process,
                              std::string* why) {
  ConfirmOperated(node, process, exact_path, true);
  // A save that was still to be sent when its document stood aside has gone up under this name.
  const bool was_sent = node.HasEverBegunPut() && node.SnapshotId() == node.BuildServerId();
  if (!was_sent && HasTmpExtension(exact_path) && KeepsOfficeTempLocal(node, process))
    node.SetSkipFileOperTempFile(true);

  const std::string server_id = node.SnapshotId();
  const std::string node_path = node.BuildPath('/');
  if (const AERROR result = node.unlink(process, why)) return result;

  ConfirmOperated(node, process, exact_path, false);
  negative_cache_.InvalidateExact(exact_path);
  if (locks_.CheckPathNotLocked(exact_path, true) != AERROR::SUCCESS) {
    if (const auto sink = GetFSEvent()) sink->Unlock(node_path.c_str(), server_id.c_str());
  }
  return AERROR::SUCCESS;
}

int FileSystem::RefuseUnseen(const char* path, bool is_rename, const std::string& process) {
  std::string why;
  const AERROR result = ResultFor(Whose::kOthers, &why);
  std::shared_ptr<File> node;
  if (GetFile(ToExactPath(path), node) == AERROR::SUCCESS) {
    static_cast<void>(node->CheckVersionRead(process, is_rename));  // It has been told, too.
    node->ReportError(is_rename ? FS_EVENT::kRename : FS_EVENT::kDelete, result, why);
  }
  return Conclude(__func__, process, result, path, why);
}

int FileSystem::UtimeNs(const char* path, const FileTimes& times, Handle id,
                        const std::string& process) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  std::shared_ptr<FileOperation> node;
  AERROR result = AERROR::SUCCESS;
  if (id == 0) {
    std::shared_ptr<File> found;
    result = GetFile(ToExactPath(path), found);
    node = found;
  } else if (const auto handle = handles_.Find(id); handle && handle->kind == _FS_HANDLE::kWrite) {
    node = handle->node;
  }
  if (node) result = node->SetFileTime(times.creation, times.access, times.modification);
  return Conclude(__func__, process, result, path);
}

int FileSystem::Access(const char* path, int mask, const std::string& process) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, "  : %s, %d", path, mask);
  std::shared_ptr<File> node;
  const AERROR found = GetFile(ToExactPath(path), node);
  return Conclude(__func__, process, found == AERROR::SUCCESS ? node->access(mask) : found, path);
}

// Servers keep no modes; refusing would fail every copy that preserves them.
int FileSystem::ChangeMode(const char* path, unsigned short mode, const std::string& process) {
  if (!path) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  TS_LOG(DEBUG, kLogFileSystem, "%s : %s, %d", __func__, path, mode);
  std::shared_ptr<File> node;
  return Conclude(__func__, process, GetFile(ToExactPath(path), node), path);
}

// Every file shows this process's owner and group, and keeps them.
int FileSystem::ChangeOwner(const char*, unsigned int user, unsigned int group,
                            const std::string&) {
  constexpr unsigned int kUnchanged = -1;
  const bool same =
      (user == kUnchanged || user == getuid()) && (group == kUnchanged || group == getgid());
  return ConvertAERROR(same ? AERROR::SUCCESS : AERROR::NOT_SUPPORTED);
}

int FileSystem::StatFs(const char* path, struct statvfs* out, const std::string&) {
  if (!path || !out) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  const Quota quota = quota_monitor_.Current();
  *out = {};
  out->f_bsize = out->f_frsize = quota.total < kLargeStorage ? kSmallBlock : kLargeBlock;
  out->f_blocks = quota.total / out->f_frsize;
  out->f_bfree = out->f_bavail = quota.Free() / out->f_frsize;
  out->f_files = out->f_ffree = out->f_favail = kFileCount;
  out->f_namemax = kLongestName;
  return ConvertAERROR(quota.result);
}
