#include "browse/events.h"

#include <mutex>

#include "browse/result.h"
#include "browse/shim_logger.h"

namespace tsbr {
namespace {

constinit std::mutex g_callback_mutex;
tsbr_callback g_chunk_cb, g_transfer_done_cb, g_writeback_cb;

void Emit(const tsbr_callback& registered, int64_t key, const JsonObject& payload) {
  std::unique_lock lock(g_callback_mutex);
  const tsbr_callback callback = registered;
  lock.unlock();
  if (!callback) return;
  if (char* text = DupToHeap(Dump(payload))) callback(key, text);
}

}  // namespace

void EmitChunk(int64_t req_id, const JsonObject& chunk) { Emit(g_chunk_cb, req_id, chunk); }

void EmitTransferDone(int64_t op_id, const JsonObject& outcome) {
  Emit(g_transfer_done_cb, op_id, outcome);
}

void EmitWriteback(int64_t handle, const JsonObject& configuration) {
  ShimLogger::Instance().Note("writeback handle=" + std::to_string(handle));
  Emit(g_writeback_cb, handle, configuration);
}

}  // namespace tsbr

void tsbr_set_callbacks(tsbr_callback chunk, tsbr_callback transfer_done, tsbr_callback writeback) {
  const std::lock_guard lock(tsbr::g_callback_mutex);
  tsbr::g_chunk_cb = chunk;
  tsbr::g_transfer_done_cb = transfer_done;
  tsbr::g_writeback_cb = writeback;
}
