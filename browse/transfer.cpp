#include "browse/transfer.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <thread>

#include "browse/events.h"
#include "browse/file_record.h"
#include "browse/placement.h"
#include "browse/result.h"
#include "browse/session.h"
#include "common/json_of.h"
#include "common/local_transfer.h"
#include "common/scope_exit.h"

namespace tsbr {
namespace {

constexpr std::chrono::seconds kTransfersGrace(30);

struct TransferOp {
  int64_t op_id = 0;
  int64_t handle = 0;
  // Closing it cancels the transfer.
  const std::shared_ptr<_FS_HANDLE> fs_handle = std::make_shared<_FS_HANDLE>();
  std::atomic<long long> total = 0;
  std::atomic<long long> transferred = 0;
  std::atomic<double> speed = 0;
};

struct Registry {
  std::mutex mutex;
  std::condition_variable idle;
  std::map<int64_t, std::shared_ptr<TransferOp>> running;
};

// Never destroyed: workers may outlive main.
Registry& Ops() {
  static auto* const registry = new Registry;
  return *registry;
}

void ShimTransferCallback(long long total, long long transferred, double speed, void* context) {
  auto* const op = static_cast<TransferOp*>(context);
  if (!op) return;
  if (total > 0) op->total = total;
  op->transferred = transferred;
  op->speed = speed;
}

bool RegisterOp(const std::shared_ptr<TransferOp>& op) {
  const std::lock_guard lock(Ops().mutex);
  return Ops().running.emplace(op->op_id, op).second;
}

void UnregisterOp(int64_t op_id) {
  const std::lock_guard lock(Ops().mutex);
  Ops().running.erase(op_id);
  Ops().idle.notify_all();
}

struct Outcome {
  AERROR result = AERROR::FAILED;
  std::string message;
  std::string new_id;
};

void FinishOp(const Session& session, const TransferOp& op, const Outcome& outcome) {
  // A cancel that came too late for an upload has not taken its file away again.
  const bool placed = outcome.result == AERROR::SUCCESS && op.fs_handle->kind == _FS_HANDLE::kWrite;
  const bool cancelled = !op.fs_handle->IsOpened() && !placed;
  const bool ok = outcome.result == AERROR::SUCCESS && !cancelled;
  JsonObject payload = JsonOf({{"ok", ok}, {"cancelled", cancelled}});
  if (!outcome.new_id.empty()) payload.Insert("new_id", outcome.new_id);
  if (!ok) {
    const tsbr_code code = cancelled ? TSBR_CANCELLED : MapSessionError(session, outcome.result);
    const std::string message = outcome.message.empty() ? "transfer failed" : outcome.message;
    payload.Insert("error", ErrorObject(code, message, outcome.result));
  }
  UnregisterOp(op.op_id);
  EmitTransferDone(op.op_id, payload);
}

// Runs `worker(session, handle, outcome)` on a new thread, which keeps the session busy.
template <class Worker>
char* Start(SessionGuard session, int64_t op_id, _FS_HANDLE::Kind kind, long long size,
            Worker worker) {
  const auto op = std::make_shared<TransferOp>();
  op->op_id = op_id;
  op->handle = session->handle;
  op->total = size;
  op->fs_handle->kind = kind;
  op->fs_handle->progress = ShimTransferCallback;
  op->fs_handle->progress_context = op.get();
  if (!RegisterOp(op)) return Fail(TSBR_INVALID_ARGUMENT, "op_id already in use");
  // A close that began after the guard was taken has not seen this transfer.
  if (session->closing) op->fs_handle->SetClose();

  ScopeExit without_thread([op_id] { UnregisterOp(op_id); });
  std::thread([session = std::move(session), op, worker = std::move(worker)]() mutable {
    Outcome outcome;
    worker(*session, op->fs_handle, outcome);
    FinishOp(*session, *op, outcome);
  }).detach();
  without_thread.Cancel();
  return Ok(JsonOf({{"op_id", op_id}}));
}

char* StartUpload(int64_t handle, PlacementOrder order, int64_t op_id) {
  SessionGuard session(handle);
  if (!session) return NoSuchSession();
  const std::optional<long long> size = UploadSourceSize(order.path);
  if (!size) return Fail(TSBR_IO_FAILED, "cannot open local file", AERROR::FILE_OPEN_FAILED);
  const auto upload_worker = [order](Session& used, const auto& fs_handle, Outcome& outcome) {
    _FS_FILE_V2 placed;
    outcome.result = Placement(used, fs_handle, order).Run(&placed, &outcome.message);
    if (outcome.result == AERROR::SUCCESS) outcome.new_id = placed.id;
  };
  return Start(std::move(session), op_id, _FS_HANDLE::kWrite, *size, upload_worker);
}

}  // namespace

void CloseTransfersForSession(int64_t handle) {
  const auto of_session = [handle](const auto& entry) { return entry.second->handle == handle; };
  std::unique_lock lock(Ops().mutex);
  for (const auto& entry : Ops().running) {
    if (of_session(entry)) entry.second->fs_handle->SetClose();
  }
  Ops().idle.wait_for(lock, kTransfersGrace,
                      [&] { return std::ranges::none_of(Ops().running, of_session); });
}

}  // namespace tsbr

using namespace tsbr;

char* tsbr_download(int64_t handle, const char* file_json, const char* local_path, int64_t op_id) {
  return Answer(__func__, [&] {
    if (!file_json || !local_path) {
      return Fail(TSBR_INVALID_ARGUMENT, "file_json or local_path is null");
    }
    SessionGuard session(handle);
    if (!session) return NoSuchSession();
    _FS_FILE_V2 file;
    if (!JsonToFile(file_json, &file)) return NotAFileEntry();
    if (file.size < 0) return Fail(TSBR_INVALID_ARGUMENT, "file size is negative");
    const auto download_worker = [file, path = std::string(local_path)](Session& used,
                                                                        const auto& fs_handle,
                                                                        Outcome& outcome) mutable {
      outcome.result = DownloadToFile(*used.protocol, fs_handle, file, path, &outcome.message);
    };
    return Start(std::move(session), op_id, _FS_HANDLE::kRead, file.size, download_worker);
  });
}

char* tsbr_upload(int64_t handle, const char* parent_id, const char* local_path, const char* name,
                  int64_t op_id) {
  return Answer(__func__, [&] {
    if (!parent_id || !local_path || !name) {
      return Fail(TSBR_INVALID_ARGUMENT, "parent_id, local_path or name is null");
    }
    return StartUpload(handle, {.path = local_path, .folder = parent_id, .name = name}, op_id);
  });
}

char* tsbr_replace(int64_t handle, const char* file_json, const char* local_path, int64_t op_id) {
  return Answer(__func__, [&] {
    if (!file_json || !local_path) {
      return Fail(TSBR_INVALID_ARGUMENT, "file_json or local_path is null");
    }
    _FS_FILE_V2 file;
    if (!JsonToFile(file_json, &file) || IsDirectory(file)) return NotAFileEntry();
    return StartUpload(
        handle, {.path = local_path, .folder = file.parent, .name = file.name, .replaced = file},
        op_id);
  });
}

char* tsbr_transfer_progress(int64_t op_id) {
  return Answer(__func__, [&] {
    std::unique_lock lock(Ops().mutex);
    const auto found = Ops().running.find(op_id);
    if (found == Ops().running.end()) return Fail(TSBR_NOT_FOUND, "no such transfer");
    const std::shared_ptr<const TransferOp> op = found->second;
    lock.unlock();
    return Ok(JsonOf({{"total", op->total.load()},
                      {"transferred", op->transferred.load()},
                      {"speed", op->speed.load()}}));
  });
}

void tsbr_transfer_cancel(int64_t op_id) {
  const std::lock_guard lock(Ops().mutex);
  const auto found = Ops().running.find(op_id);
  if (found != Ops().running.end()) found->second->fs_handle->SetClose();
}
