// Hands events to the callbacks of tsbr_set_callbacks, on the calling thread and under no lock.
// Without a callback the event is dropped.
#pragma once

#include <cstdint>

#include "common/json_object.h"

namespace tsbr {

void EmitChunk(int64_t req_id, const JsonObject& chunk);
void EmitTransferDone(int64_t op_id, const JsonObject& outcome);
void EmitWriteback(int64_t handle, const JsonObject& configuration);

}  // namespace tsbr
