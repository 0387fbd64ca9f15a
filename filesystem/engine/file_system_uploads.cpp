// The drive's side of uploads: the work queue, and what the user does about a failed one.
#include <sys/stat.h>

#include <filesystem>
#include <unordered_set>

#include "common/path.h"
#include "common/protocol_call.h"
#include "common/text.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/dormant/spool/config.h"
#include "filesystem/dormant/spool/recovery.h"
#include "filesystem/dormant/spool/spool_bridge.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/engine/operation_log.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/tree/file.h"

void FileSystem::QueueFile(std::shared_ptr<FileOperation> node, const char* from) {
  if (!node) return;
  LOG_OPERATION(LOGLEVEL::DEBUG, __func__, __func__, " Filesystem job enqueue %s from %s",
                node->BuildPath('/').c_str(), from ? from : "");
  node_queue_.Add(std::move(node), from);
}

bool FileSystem::IsPathInWork(const std::string& path, const FileOperation* except) {
  return node_queue_.IsPathInWork(path, except);
}

std::vector<NodeQueue::Node> FileSystem::NodesWithWork() const {
  // The handles first: a closing file enters the queue before it leaves their table.
  const std::vector<HandleTable::Pointer> handles = handles_.All();
  std::vector<NodeQueue::Node> nodes = node_queue_.Nodes();
  std::unordered_set<NodeQueue::Node> seen(nodes.begin(), nodes.end());
  for (const HandleTable::Pointer& handle : handles) {
    if (handle->kind == _FS_HANDLE::kWrite && seen.insert(handle->node).second) {
      nodes.push_back(handle->node);
    }
  }
  return nodes;
}

int FileSystem::CountUploadings() {
  int count = 0;
  for (const NodeQueue::Node& node : NodesWithWork()) {
    const int jobs = node->jobs().CountUploadings();
    count += jobs > 0 ? jobs : node->jobs().HasInflightUploadWithoutJob();
  }
  return count;
}

FileSystem::PendingWork FileSystem::GetPendingWork() const {
  // In the order in which work passes from one to the next, so that none slips through.
  PendingWork work;
  for (const NodeQueue::Node& node : NodesWithWork()) {
    JobQueue& jobs = node->jobs();
    if (jobs.HasOtherJobs()) work.uploads += jobs.CountPendingUploads();
    work.time_updates += jobs.QueuedTimeJobs();
  }
  work.server_operations = PathOpChain::Instance().PendingCount();
  work.deletes = PathOpChain::Instance().PendingDeleteCount();
  return work;
}

AERROR FileSystem::ControlUpload(const char* operation, const char* path,
                                 const std::function<AERROR(File&)>& action) {
  if (!path) return AERROR::INVALID_PARAMETER;
  std::shared_ptr<File> node;
  AERROR result = GetFile(ToExactPath(path), node);
  if (result == AERROR::SUCCESS) result = action(*node);
  TS_LOG_AT(LevelOfResult(result), kLogFileSystem, "%s %s => %s : %s", operation,
            mount_point_.c_str(), GetAERRORA(result), path);
  return result;
}

// Also by way of a link, or of another mount of the same volume.
bool FileSystem::LiesOnThisDrive(const std::string& local_path) const {
  if (PathBelow(mount_point_, local_path)) return true;
  std::error_code error;
  const std::string folder = std::filesystem::weakly_canonical(local_path, error).parent_path();
  struct stat there, here;
  return !error && stat(folder.c_str(), &there) == 0 && stat(mount_point_.c_str(), &here) == 0 &&
         there.st_dev == here.st_dev;
}

AERROR FileSystem::UploadCacheSave(const char* path, const char* target) {
  // On this drive the copy would be as unsent as the file, or empty the file itself.
  if (!target || *target != '/' || LiesOnThisDrive(target)) return AERROR::INVALID_PARAMETER;
  return ControlUpload(__func__, path, [&](File& file) { return file.UploadCacheSave(target); });
}

AERROR FileSystem::UploadCacheRetry(const char* path) {
  return ControlUpload(__func__, path, [](File& file) { return file.UploadCacheRetry(); });
}

AERROR FileSystem::UploadCacheCancel(const char* path) {
  std::string name = ToExactPath(path, true);
  const AERROR result = ControlUpload(__func__, path, [&](File& file) {
    name = file.BuildPath('/');
    return file.UploadCacheCancel();
  });
  const bool not_open = IsNotFound(result) || result == AERROR::CACHE_NOT_OPENED;
  if (result != AERROR::SUCCESS && !not_open) return result;
  const UploadObserver::CancelListener forget = UploadObserver::on_cancel;
  return forget && forget(name) ? AERROR::SUCCESS : result;
}

bool FileSystem::SetSpoolPath(const char* folder, const char* volume_key, long long cap_bytes) {
  if (!tsspool::Configure(OrEmpty(folder), OrEmpty(volume_key), cap_bytes,
                          tsspool::kDefaultAheadLimit)) {
    return false;
  }
  UploadObserver::maker = [](FileUpload& node) -> std::unique_ptr<UploadObserver> {
    return std::make_unique<SpoolBridge>(node);
  };
  UploadObserver::on_cancel = SpoolBridge::ForgetCancelledPath;
  tsspool::RecoverInterrupted(OrEmpty(folder), OrEmpty(volume_key));
  return true;
}
