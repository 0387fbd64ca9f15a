// libtsbrowse: lists, changes and transfers the files of a drive that is not mounted, through the
// drive's connector in the caller's own process.
//
// Every function may be called from any thread, several at once, and lets no exception out. A
// returned text is one JSON object and goes back through tsbr_free_buf:
//
//   {"ok": true, ...}
//   {"ok": false, "error": {"code": tsbr_code, "aerror": AERROR or 0, "msg": text for the log}}
//
// A `file_json` is a record as a listing or a change gave it. "" can be a folder's id.
#pragma once

#include <cstdint>

#include "platform/export.h"

enum tsbr_code : int32_t {
  TSBR_OK = 0,
  TSBR_INTERNAL = 1,
  TSBR_INVALID_ARGUMENT = 2,
  TSBR_MODULE_UNAVAILABLE = 3,
  TSBR_NOT_FOUND = 4,  // No such session or transfer.
  TSBR_CONNECT_FAILED = 5,
  TSBR_ACCESS_DENIED = 6,
  TSBR_SECOND_FACTOR_REQUIRED = 7,
  TSBR_PATH_NOT_FOUND = 8,
  TSBR_FILE_NOT_FOUND = 9,
  TSBR_ALREADY_EXISTS = 10,
  TSBR_DIR_NOT_EMPTY = 11,
  TSBR_TIMED_OUT = 12,
  TSBR_CANCELLED = 13,
  TSBR_NOT_SUPPORTED = 14,
  TSBR_IO_FAILED = 15,
  TSBR_NETWORK = 16,
  TSBR_OTHER = 17,
  TSBR_REAUTH_REQUIRED = 18,  // The library renews no token: open a new session with a fresh one.
};

// A listing hands out no more records than this.
inline constexpr int64_t kTsbrMaxListed = 100000;
// The "msg" of a listing that has failed without a word from the connector.
inline constexpr char kTsbrListFailed[] = "GetFileList failed";

// Runs on the thread that caused the event. The receiver owns `json`.
using tsbr_callback = void (*)(int64_t key, const char* json);

// Replaces all three; null switches one off.
//   chunk          req_id, {"req_id", "files": up to 500 records}
//   transfer_done  op_id, {"ok", "cancelled", "new_id"?, "error"?}; once for each started transfer
//   writeback      handle, the connector's whole configuration; also while tsbr_open runs
TS_EXPORT void tsbr_set_callbacks(tsbr_callback chunk, tsbr_callback transfer_done,
                                  tsbr_callback writeback);
TS_EXPORT void tsbr_free_buf(const char* text);

// Signs in with {"type", "pid", "connect_info", "option_info", "protocol_info", "root_path",
// "verbose", "log_path", "notes_path"}. The last is a folder of this drive's own: by what uploads
// note there, those that a crash or a broken line has cut short are put right in a later session.
// Gives "handle", "root_id" and "type". Handles are never reused.
TS_EXPORT char* tsbr_open(const char* spec_json);
// Cancels the session's transfers, and waits up to 30 s for them and 30 s for its other calls.
TS_EXPORT void tsbr_close(int64_t handle);

// Sends all chunks before it returns "count" and "truncated".
TS_EXPORT char* tsbr_list(int64_t handle, const char* folder_id, int64_t req_id);
// Gives "file", the record of what has this very name, or none. Its time is the exact one, also
// where a listing rounds it.
TS_EXPORT char* tsbr_find(int64_t handle, const char* parent_id, const char* name);
// Gives "file", the item as it is now, with its exact time also where a listing rounds it; none
// when it is gone.
TS_EXPORT char* tsbr_look_up(int64_t handle, const char* file_json);
// These three give "file", the item's new record. A move or rename replaces nothing.
TS_EXPORT char* tsbr_mkdir(int64_t handle, const char* parent_id, const char* name);
TS_EXPORT char* tsbr_rename(int64_t handle, const char* file_json, const char* new_name);
// Without `new_name` the item keeps its name.
TS_EXPORT char* tsbr_move(int64_t handle, const char* file_json, const char* dest_id,
                          const char* new_name);
TS_EXPORT char* tsbr_delete(int64_t handle, const char* file_json);

// Each starts a transfer on a thread of its own and gives "op_id", which the caller chooses.
// A download empties `local_path` first, and a failed one leaves it as far as it got.
TS_EXPORT char* tsbr_download(int64_t handle, const char* file_json, const char* local_path,
                              int64_t op_id);
// An upload replaces nothing: TSBR_ALREADY_EXISTS when something else has the name.
TS_EXPORT char* tsbr_upload(int64_t handle, const char* parent_id, const char* local_path,
                            const char* name, int64_t op_id);
// An upload over that file, as long as it is what the record tells: else TSBR_ALREADY_EXISTS.
TS_EXPORT char* tsbr_replace(int64_t handle, const char* file_json, const char* local_path,
                             int64_t op_id);
// Gives "total", "transferred" and "speed" in bytes a second.
TS_EXPORT char* tsbr_transfer_progress(int64_t op_id);
// The end still comes through the callback. An unknown id is ignored.
TS_EXPORT void tsbr_transfer_cancel(int64_t op_id);
