// The end of a mount: every file's content reaches the server or the keep folder.
#include <algorithm>
#include <utility>

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/interruptible_wait.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/serverops/path_op_chain.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/tree/file.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// A file written this shortly before a forced unmount is taken to be unfinished.
constexpr long long kCutWriteWindowMs = 2000;

// How long running uploads may go on, from the beginning of the unmount. One that is cut may leave
// the server without the old version and without the new one, so those that replace a file get
// more.
constexpr std::chrono::seconds kTimeForUploads{210};
constexpr std::chrono::seconds kTimeForOverwrites{240};

// The service may end in the midst of an eject's wait.
constexpr std::chrono::seconds kPauseBetweenLooks{1};

// At least 1, as 0 would mean "no limit".
unsigned long long MillisecondsUntil(Clock::time_point deadline) {
  return std::max<long long>(1, duration_cast<milliseconds>(deadline - Clock::now()).count());
}

}  // namespace

void FileSystem::SetForcedUnmount(bool on) {
  forced_unmount_ms_ =
      on ? duration_cast<milliseconds>(Clock::now().time_since_epoch()).count() : 0;
}

bool FileSystem::IsWriteCutByForcedUnmount(long long last_write_ms) {
  const long long forced_ms = forced_unmount_ms_;
  return forced_ms != 0 && last_write_ms > 0 && last_write_ms >= forced_ms - kCutWriteWindowMs;
}

// All waits for uploads and server operations count from it: the mount's process has only five
// minutes to end, and keeping files needs its part of them.
Clock::time_point FileSystem::UnmountBegin() {
  if (!unmount_begin_) unmount_begin_ = Clock::now();
  return *unmount_begin_;
}

Clock::time_point FileSystem::UnmountDeadline() {
  return UnmountBegin() + milliseconds(GetConfig().upload_drain_timeout);
}

milliseconds FileSystem::CancelTimeout() {
  const milliseconds limit(GetConfig().upload_cancel_timeout);
  return limit.count() > 0 ? limit : kNoTimeLimit;
}

void FileSystem::EndServiceWaits() {
  for (const auto protocols = GetProtocols(); const _FS_PROTOCOL& protocol : *protocols) {
    CallProtocol(*protocol.connector, nullptr,
                 [&](char**) { return protocol.connector->SetOpt("unmounting", "on"); });
  }
}

void FileSystem::EndIdleServiceWaits() {
  const bool is_forced = uploads_stopped_;
  if (is_forced || (NodesWithWork().empty() && PathOpChain::Instance().WaitIdle(0)))
    EndServiceWaits();
}

void FileSystem::AskForWaitingUploads() {
  constexpr std::chrono::seconds kLongest{5};
  if (uploads_stopped_ || std::exchange(has_asked_at_last_, true)) return;
  for (const auto protocols = GetProtocols(); const _FS_PROTOCOL& protocol : *protocols)
    ServerReturn::Instance().AskAtLast(*protocol.connector, kLongest);
}

void FileSystem::ReleaseLeftHandles() {
  // What stays open here stays modified, and is kept.
  if (uploads_stopped_) return;
  for (const HandleTable::Pointer& handle : handles_.All()) {
    if (Clock::now() >= UnmountDeadline()) return;
    // Only its program knows whether all has come that is to replace what it has emptied.
    if (handle->node->HasFormerContent()) continue;
    Handle id = handle->id;
    Release(id, handle->process);  // It logs its failure.
  }
}

void FileSystem::StopUploads() {
  uploads_stopped_ = true;
  node_queue_.Stop();
}

bool FileSystem::AwaitUploads(Clock::time_point deadline) {
  const auto ends = [&, patience = CancelTimeout()] {
    return hurries_ ? std::min(deadline, upload_moved_.load() + patience) : deadline;
  };
  while (!node_queue_.WaitUntilIdle(std::min(ends(), Clock::now() + kPauseBetweenLooks))) {
    if (Clock::now() >= ends()) return false;
  }
  return true;
}

void FileSystem::FinishRunningUploads() {
  StopUploads();
  HurryUploads();
  if (AwaitUploads(UnmountBegin() + kTimeForUploads)) return;
  for (const NodeQueue::Node& node : NodesWithWork()) {
    if (node->HasServerId()) continue;
    rescue_.KeepOutstandingUploads({node});
    node->AbortUploads();
  }
  AwaitUploads(UnmountBegin() + kTimeForOverwrites);
}

void FileSystem::CancelUploadings() {
  StopUploads();
  const std::vector<NodeQueue::Node> nodes = NodesWithWork();
  rescue_.KeepOutstandingUploads({nodes.begin(), nodes.end()});
  going_away_ = true;
  for (const NodeQueue::Node& node : nodes) node->AbortUploads();
  KeepUnsavedFiles();  // Before anything that a silent server can hold up.
  EndIdleServiceWaits();

  if (!cancel_deadline_) cancel_deadline_ = Clock::now() + CancelTimeout();
  for (const NodeQueue::Node& node : nodes) {
    // An upload that doesn't end is logged there; its file has been kept.
    node->jobs().AwaitCancelled(MillisecondsUntil(*cancel_deadline_), true);
  }
}

bool FileSystem::DebugCancelUploadingsFor(const char* path) {
  std::shared_ptr<File> node;
  if (!path || GetFile(ToExactPath(path), node) != AERROR::SUCCESS) return false;
  UnsentRescue().KeepOutstandingUploads({node});
  node->AbortUploads();
  node->jobs().AwaitCancelled(GetConfig().upload_cancel_timeout, true);
  node->SettleUploadState();
  return true;
}

void FileSystem::KeepUnsavedFiles() {
  File::Nodes modified;
  for (const auto protocols = GetProtocols(); const _FS_PROTOCOL& protocol : *protocols) {
    protocol.root->CollectModifiedFiles(modified);
  }
  rescue_.KeepUnsaved({modified.begin(), modified.end()});
}

void FileSystem::Finalize() {
  quota_monitor_.Stop();
  PathOpChain& server_operations = PathOpChain::Instance();
  const Clock::time_point deadline = UnmountDeadline();
  const bool is_forced = uploads_stopped_;
  const platform::TimePoint begun = platform::Now();

  NoteUploadMoves();  // Each gets that much patience.
  // The end of an upload may queue a delete, and the end of a move an upload.
  while (!uploads_stopped_ && AwaitUploads(deadline) &&
         server_operations.WaitIdle(MillisecondsUntil(deadline)) && !node_queue_.Nodes().empty()) {
  }
  if (!uploads_stopped_) FinishRunningUploads();
  CancelUploadings();
  KeepUnsavedFiles();  // The end of an aborted job may have left a file unsent.
  server_operations.AskGuardsAgain();

  // What waits for a server that doesn't answer isn't waited for; and who forces a drive off
  // doesn't wait for the further attempts of the rest either.
  const auto is_left_waiting = [&] {
    WatchForSilence({})();  // It asks the server, if nothing else does.
    return is_forced && std::ranges::any_of(*GetProtocols(), [&](const _FS_PROTOCOL& protocol) {
             return ServerReturn::Instance().WasSilentSince(*protocol.connector, begun);
           });
  };
  while (!server_operations.WaitIdle(
             MillisecondsUntil(std::min(deadline, Clock::now() + kPauseBetweenLooks))) &&
         Clock::now() < deadline && !is_left_waiting()) {
  }
  if (server_operations.PendingCount() > 0) {
    for (const std::string& key : server_operations.PendingKeys(mount_point_)) {
      TS_LOG(ERROR, kLogFileSystem, "%s: giving up the server operation on %s", __func__,
             key.c_str());
    }
    server_operations.GiveUp(mount_point_);
  }
  EndServiceWaits();
  ClearTrees();
  if (const std::shared_ptr<IFSEvent> sink = GetFSEvent()) sink->Unmounted(mount_point_.c_str());
}

void FileSystem::ClearTrees() {
  std::lock_guard no_registration(registration_mutex_);
  File::ClearHashForChanges();
  for (const HandleTable::Pointer& handle : handles_.All()) {
    handle->node->CloseHandle(handle.get());
    handles_.Take(handle->id);
  }
  node_queue_.Clear();
  for (const auto protocols = GetProtocols(); const _FS_PROTOCOL& protocol : *protocols) {
    protocol.root->Clear();
  }
}

void FileSystem::Destroy() {
  going_away_ = true;
  PathOpChain::Instance().AskGuardsAgain();  // The stopped queue cancels what is still parked.
  quota_monitor_.Join();
  std::shared_ptr<const Protocols> protocols = GetProtocols();
  if (protocols->empty()) return;
  for (const _FS_PROTOCOL& protocol : *protocols) {
    // The mount service may hold the connector for longer than this object lives.
    if (protocol.root->server().sends_notices) {
      protocol.connector->SetChangesCallback(nullptr);
    }
  }
  ClearTrees();
  std::lock_guard lock(mutex_);
  protocols_ = std::make_shared<Protocols>();
}
