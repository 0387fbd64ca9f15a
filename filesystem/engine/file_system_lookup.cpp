// From a path to its node, and the attributes of that.
#include <unistd.h>

#include <thread>

#include "common/protocol_call.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/base/office_rules.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/engine/operation_log.h"
#include "filesystem/tree/file.h"

namespace {

// The volume is there a moment before its connector.
constexpr std::chrono::seconds kWaitForConnector{1};

constexpr int kConfirmAttempts = 20;
constexpr std::chrono::milliseconds kConfirmPause{100};

// The preview service leaves a folder alone that seems to hold one of these.
bool IsQuickLookSwitch(const std::string& exact_path, const std::string& process) {
  return process == "quicklookd" && (exact_path.find("/.ql_disablethumbnails") != exact_path.npos ||
                                     exact_path.find("/.ql_disablecache") != exact_path.npos);
}

void DescribeEmptyFile(struct stat* out) {
  *out = {};
  out->st_mode = S_IFREG | 0644;
  out->st_nlink = 1;
  out->st_uid = getuid();
  out->st_gid = getgid();
  out->st_atime = out->st_mtime = out->st_ctime = time(nullptr);
}

}  // namespace

AERROR FileSystem::GetFileFromProtocol(std::string_view exact_path, std::shared_ptr<File> root,
                                       std::shared_ptr<File>& node, bool refresh) {
  std::shared_ptr<File> current = std::move(root);
  while (!exact_path.empty()) {
    const std::string name(exact_path.substr(0, exact_path.find('/')));
    const bool is_last = name.size() == exact_path.size();
    std::shared_ptr<File> child;
    const AERROR result = current->GetFile(name, refresh && is_last, &child);
    if (result == AERROR::FILE_NOT_FOUND && !is_last) return AERROR::PATH_NOT_FOUND;
    if (result != AERROR::SUCCESS) return result;
    current = std::move(child);
    exact_path.remove_prefix(name.size() + !is_last);
  }
  node = std::move(current);
  return AERROR::SUCCESS;
}

std::shared_ptr<const FileSystem::Protocols> FileSystem::AwaitProtocols() {
  std::unique_lock lock(mutex_);
  if (protocols_->empty() && !going_away_) {
    protocol_added_.wait_for(lock, kWaitForConnector, [this] { return !protocols_->empty(); });
  }
  return protocols_;
}

AERROR FileSystem::GetFile(const std::string& exact_path, std::shared_ptr<File>& node,
                           bool refresh) {
  const auto protocols = AwaitProtocols();
  if (protocols->empty()) return exact_path.empty() ? AERROR::FAILED : AERROR::FILE_NOT_FOUND;

  AERROR answer = AERROR::PATH_NOT_FOUND;
  for (const _FS_PROTOCOL& protocol : *protocols) {
    const AERROR result = GetFileFromProtocol(exact_path, protocol.root, node, refresh);
    if (result == AERROR::SUCCESS) return result;
    // "Don't know" outweighs a missing name, and that a missing folder.
    if (IsNotFound(answer) && result != AERROR::PATH_NOT_FOUND) answer = result;
  }
  return answer;
}

AERROR FileSystem::GetParent(const std::string& exact_path, std::shared_ptr<File>& parent) {
  const AERROR result = GetFile(std::string(GetParentPath(exact_path)), parent);
  if (result == AERROR::SUCCESS) return parent->IsFolder() ? result : AERROR::PATH_NOT_FOUND;
  return IsNotFound(result) ? AERROR::PATH_NOT_FOUND : result;
}

std::shared_ptr<File> FileSystem::Exists(const char* path, const std::string& process,
                                         bool refresh) {
  if (!path) return nullptr;
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, process, "  : %s", path);
  const std::string exact_path = ToExactPath(path);
  if (IsHiddenMountPath(exact_path) || IsQuickLookSwitch(exact_path, process)) return nullptr;
  std::shared_ptr<File> node;
  return GetFile(exact_path, node, refresh) == AERROR::SUCCESS ? node : nullptr;
}

AERROR FileSystem::ExistsPath(const char* path) {
  if (!path) return AERROR::INVALID_PARAMETER;
  const AERROR result = Exists(path, "", true) ? AERROR::SUCCESS : AERROR::PATH_NOT_FOUND;
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, __func__, " => %s : %s", GetAERRORA(result), path);
  return result;
}

AERROR FileSystem::GetFileID(const char* path, std::string& id) {
  if (!path) return AERROR::INVALID_PARAMETER;
  std::shared_ptr<File> node;
  const AERROR result = GetFile(ToExactPath(path), node);
  if (result == AERROR::SUCCESS) id = node->SnapshotId();
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, __func__, " => %s : %s", GetAERRORA(result), path);
  return result;
}

void FileSystem::InvalidateNegativeCacheExact(const char* path) {
  if (path) negative_cache_.InvalidateExact(ToExactPath(path));
}

void FileSystem::InvalidateNegativeCacheChildren(const char* path) {
  if (path) negative_cache_.InvalidateChildren(ToExactPath(path));
}

void FileSystem::ConfirmOperated(FileOperation& node, const std::string& process,
                                 const std::string& exact_path, bool present) {
  if (!MSOfficeHelper::IsOfficeProcess(process)) return;
  if (!node.server().listing_lags) return;
  for (int attempt = 0; attempt < kConfirmAttempts && !IsRequestInterrupted(); ++attempt) {
    if ((Exists(exact_path.c_str(), "", true) != nullptr) == present) return;
    std::this_thread::sleep_for(kConfirmPause);
  }
  TS_LOG(ERROR, kLogFileSystem, "%s is %sin list", exact_path.c_str(), present ? "not " : "");
}

int FileSystem::GetAttr(const char* path, struct stat* out, const std::string& process) {
  if (!path || !out) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  const std::string exact_path = ToExactPath(path);
  if (IsHiddenMountPath(exact_path)) return ConvertAERROR(AERROR::FILE_NOT_FOUND);
  if (IsQuickLookSwitch(exact_path, process)) {
    DescribeEmptyFile(out);
    return 0;
  }
  const FolderRequest request(WatchForSilence());
  WaitRenameOverSettled(exact_path, "getattr", process);
  if (negative_cache_.IsMissing(exact_path)) return ConvertAERROR(AERROR::FILE_NOT_FOUND);

  const unsigned long long generation = negative_cache_.Generation();
  std::shared_ptr<File> node;
  AERROR result = GetFile(exact_path, node);
  if (result == AERROR::SUCCESS && node->AwaitNews()) result = GetFile(exact_path, node);
  std::shared_ptr<File> folder;
  if (result == AERROR::FILE_NOT_FOUND && GetParent(exact_path, folder) == AERROR::SUCCESS) {
    negative_cache_.RecordNotFound(exact_path, generation, folder->listing().NextDue());
  }
  if (result != AERROR::SUCCESS) {
    return ConvertAERROR(IsNotFound(result) ? AERROR::FILE_NOT_FOUND
                                            : FolderRequest::Explain(result));
  }
  node->AwaitOpenLookup();
  node->AwaitTrueTime(process);
  return ConvertAERROR(node->getattr(out));
}

int FileSystem::GetAttrByHandle(Handle id, struct stat* out, const std::string& process) {
  if (!out) return ConvertAERROR(AERROR::INVALID_PARAMETER);
  const HandleTable::Pointer handle = FindHandle(id, __func__, process);
  if (!handle) return ConvertAERROR(AERROR::INVALID_HANDLE);
  handle->node->AwaitOpenLookup();
  return ConvertAERROR(handle->node->getattr(out));
}

int FileSystem::PeekAttr(Handle id, struct stat* out, bool* confirmed) {
  const HandleTable::Pointer handle = handles_.Find(id);
  if (!handle) return ConvertAERROR(AERROR::INVALID_HANDLE);
  *confirmed = !handle->node->IsOpenLookupPending(*handle);
  return ConvertAERROR(handle->node->getattr(out));
}
