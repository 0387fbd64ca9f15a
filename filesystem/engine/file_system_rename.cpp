// A rename request: what may be renamed, and which nodes it means. NodeMove does the work.
#include <algorithm>
#include <cctype>
#include <cerrno>
#include <optional>

#include "common/closed_folder.h"
#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/office_rules.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/tree/node_move.h"

namespace {

// "report.txt.sb-1a2b3c4d-Xy12Zw": where the system's safe save parks a document.
bool IsSafeSaveName(std::string_view name) {
  constexpr std::string_view kPattern = ".sb-XXXXXXXX-NNNNNN";
  const auto fits = [](char pattern, unsigned char letter) {
    if (pattern == 'X') return std::isxdigit(letter) != 0;
    return pattern == 'N' ? std::isalnum(letter) != 0 : pattern == letter;
  };
  return name.size() > kPattern.size() &&
         std::ranges::equal(kPattern, name.substr(name.size() - kPattern.size()), fits);
}

// A user may not rename a file that they have locked; a program may, in order to save it.
bool OwnLockForbidsRename(const std::string& process, std::string_view new_name) {
  if (!MSOfficeHelper::IsFSKitProcess(process)) return process == "finder" || process == "mv";
  return !HasTmpExtension(new_name) && !new_name.starts_with('~') && !IsSafeSaveName(new_name);
}

// Where ids are paths, the server would replace a folder that it has got since our listing, or mix
// the moved one into it. One look-up rules that out, unless folders are only the beginnings of
// names, which a listing alone is sure to show.
bool MayHitUnseenFolder(File& parent, const std::string& name) {
  const std::shared_ptr<IProtocol_V2> protocol = parent.GetProtocol();
  if (!protocol || !parent.server().ids_are_paths) return false;
  if (!parent.server().has_real_folders) return true;
  const auto look_up = [protocol, id = JoinPath(parent.BuildServerId(), name)] {
    _FS_FILE_V2 folder;
    folder.attr = kAttrFolder;
    return LookUpItem(*protocol, id, folder, &folder);
  };
  return !IsNotFound(RunInterruptibly(look_up).value_or(AERROR::CANCEL));
}

}  // namespace

int FileSystem::Rename(const char* from, const char* to, const std::string& process) {
  if (!from || !to) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  TS_LOG(DEBUG, kLogFileSystem, "%s: [%s:%s]  : %s to %s", __func__, mount_point_.c_str(),
         process.c_str(), from, to);
  const std::string source = ToExactPath(from);
  const std::string target = ToExactPath(to);
  if (IsHiddenMountPath(source)) return ConvertAERROR(AERROR::FILE_NOT_FOUND);
  if (IsMountTrashPath(target)) return -EPERM;
  if (IsHiddenMountPath(target)) return ConvertAERROR(AERROR::CAN_NOT_MAKE);
  const FolderRequest request(WatchForSilence());
  // A name that the server has can be saved over, however long it is.
  if (const int refusal = CheckNewName(to); refusal && !Exists(to, process, false)) return refusal;

  const UploadWaitBudget budget(GetConfig().upload_drain_timeout);
  const ShownItem shown = FindShown(target);  // Before any wait.
  AERROR result = CheckRenameLocks(source, target, process);
  if (result == AERROR::SUCCESS) result = AwaitNameSettled(target);
  std::string why;
  if (result == AERROR::SUCCESS) {
    const std::string name(GetObjectName(ToExactPath(to, true)));
    result = RenameNode(source, target, name, shown, process, &why);
  }
  const int code =
      Conclude(__func__, process, result, (std::string(from) + " to " + to).c_str(), why);
  // What the server can't move, programs then copy. No copy could have that name, though; and one
  // to another spelling of the name would begin by deleting the file itself.
  const bool may_be_copied = source != target && target.find(':') == std::string::npos;
  return result == AERROR::NOT_SUPPORTED && may_be_copied ? -EXDEV : code;
}

AERROR FileSystem::CheckRenameLocks(const std::string& source, const std::string& target,
                                    const std::string& process) {
  const std::string* locked = &source;
  AERROR result =
      locks_.CheckPathNotLocked(source, OwnLockForbidsRename(process, GetObjectName(target)));
  if (result == AERROR::SUCCESS) result = locks_.IsLockedFileInFolder(source, true);
  if (result == AERROR::SUCCESS) {
    locked = &target;
    result = locks_.CheckPathNotLocked(target, false);
  }
  if (result != AERROR::SUCCESS) {
    TS_LOG(DEBUG, kLogFileSystem, "%s: [%s:%s] %s is locked. Failed to rename.", "Rename",
           mount_point_.c_str(), process.c_str(), locked->c_str());
  }
  return result;
}

ShownItem FileSystem::FindShown(const std::string& exact_path) {
  std::shared_ptr<File> folder;
  if (GetParent(exact_path, folder) != AERROR::SUCCESS) return {};
  // A folder that was never listed has shown nothing yet.
  if (folder->FetchList(false) != AERROR::SUCCESS) return {};
  return ShownItem(folder->GetFileWithNoFetch(std::string(GetObjectName(exact_path))));
}

AERROR FileSystem::RenameNode(const std::string& source, const std::string& target,
                              const std::string& name, const ShownItem& shown,
                              const std::string& process, std::string* why) {
  // The kernel lets "Foo" into "foo/x" through: it doesn't know that case is ignored here.
  if (source.empty() || target.empty() || target.starts_with(source + '/'))
    return AERROR::INVALID_NAME;
  std::shared_ptr<File> node, folder, replaced;
  if (const AERROR result = GetFile(source, node); result != AERROR::SUCCESS) return result;
  // Such a file could never be opened again.
  if (!node->IsFolder() && name.find(':') != std::string::npos) return AERROR::NOT_SUPPORTED;
  ConfirmOperated(*node, process, source, true);
  if (const AERROR result = GetParent(target, folder); result != AERROR::SUCCESS) return result;
  const bool list_afresh = node->IsFolder() && MayHitUnseenFolder(*folder, name);
  if (const AERROR listed = list_afresh ? folder->FetchList(true) : AERROR::SUCCESS) return listed;
  const AERROR found = folder->GetFile(name, false, &replaced);
  if (found != AERROR::SUCCESS && found != AERROR::FILE_NOT_FOUND) return found;
  if (folder->GetProtocol() != node->GetProtocol()) return AERROR::NOT_SUPPORTED;
  if (replaced == node) {
    if (name == node->SnapshotFilename()) return AERROR::SUCCESS;
    replaced = nullptr;
  }
  if (replaced && replaced->IsFolder() != node->IsFolder()) return AERROR::ALREADY_EXISTS;
  // Its files may still get another name or content.
  const bool is_new_there = !replaced && (node->GetParent() != folder || !node->HasServerId());
  if (!node->IsFolder() && is_new_there && !IsOfflineOnly(process, name) &&
      RefusesToTake(*folder, kAttrTakesNoFiles)) {
    return AERROR::ACCESS_DENIED;
  }
  if (replaced && !replaced->IsFolder() && RefusesToTake(*replaced, kAttrTakesNoChanges))
    return AERROR::ACCESS_DENIED;
  if (folder->listing().HasHiddenTwin(name)) return ResultFor(Whose::kOthersName, why);

  node->SetSkipFileOperTempFile(KeepsOfficeTempLocal(*node, process) &&
                                (HasTmpExtension(source) || HasTmpExtension(target)));
  std::optional<RenameOverTable::Guard> guard;
  if (replaced) guard.emplace(renames_over_, target);
  NodeMove move(node, folder, name, replaced, shown, process);
  const AERROR result = move.Run();
  if (result != AERROR::SUCCESS) {
    *why = move.why();
    // By a new listing the drive would know somebody's save, and the next attempt go over it.
    if (move.has_spared_others_work()) return result;
    // The server may have moved it all the same.
    folder->listing().Refresh();
    if (const auto old = node->GetParent(); old && old != folder) old->listing().Refresh();
    return result;
  }
  // It may have had to take the spelling of the file that it replaced. A failure here is reported,
  // and leaves the content where it belongs.
  if (replaced && node->SnapshotFilename() != name) {
    static_cast<void>(NodeMove(node, folder, name, nullptr, {}, process).Run());
  }
  for (const std::string& path : {source, target}) {
    negative_cache_.InvalidateExact(path);
    if (node->IsFolder()) negative_cache_.InvalidateChildren(path);
  }
  ConfirmOperated(*node, process, target, true);
  return AERROR::SUCCESS;
}

AERROR FileSystem::AwaitNameSettled(const std::string& exact_path) {
  std::shared_ptr<File> folder;
  if (const AERROR result = GetParent(exact_path, folder)) return result;
  folder->listing().AwaitRunningListing();
  return folder->listing().AwaitRenamesFrom(std::string(GetObjectName(exact_path)));
}

void FileSystem::WaitRenameOverSettled(const std::string& exact_path, const char* operation,
                                       const std::string& process) {
  renames_over_.WaitSettled(exact_path, operation, process);
}
