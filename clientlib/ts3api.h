// libts3api: the way to the user's mount service. Every function may be called from any thread and
// from a receiver; requests overlap. The library follows the service through restarts.
//
// The results are those of common/control/result_codes.h. Common to all requests: kNotOpen before
// TS3_INIT; kBadArgument for a required argument that is null and for a reply that can't be read;
// kNoAnswer when the service is not there, goes away, or takes more than 180 s.
//
// A text is returned in `out`, whose capacity `*len` gives. `*len` becomes the text's length and no
// zero is added. Without `out`, or when the text doesn't fit, the result is kBufferTooSmall.
#pragma once

#include "common/luid.h"
#include "platform/export.h"
#include "platform/logger.h"

// ---- Opening ----

// Waits, without a limit, until the service answers; a later call only counts. kException when the
// service is another product's, and when a TS3_SHUTDOWN ends the wait. `text` is only logged.
TS_EXPORT int TS3_INIT(const char* text);
// Counts down. The last one ends the running requests and forgets the receivers.
TS_EXPORT int TS3_SHUTDOWN();

TS_EXPORT bool BindLogger(ILog* log);
TS_EXPORT void UnbindLogger();
// The tag of the library's log lines, 12 characters.
TS_EXPORT void TS3_SET_LOGMODULE(const char* tag);

// ---- Events ----

// Receivers are called one after another on the library's thread. The text is a JSON object and is
// valid during the call.
using TS3Receiver = void (*)(const char* text, void* context);

// All events but those of file locks. The two are the same.
TS_EXPORT int TS3_ADD_CALLBACK(TS3Receiver receiver, void* context, _LUID luid);
TS_EXPORT int TS3_SET_CALLBACK(TS3Receiver receiver, void* context, long long luid_low,
                               long long luid_high);
// The events of file locks.
TS_EXPORT int TFLS_ADD_CALLBACK(TS3Receiver receiver, void* context, _LUID luid);
// Both wait for a call that runs on another thread. Always 0.
TS_EXPORT int TS3_REMOVE_CALLBACK(TS3Receiver receiver, void* context);
TS_EXPORT int TFLS_REMOVE_CALLBACK(TS3Receiver receiver, void* context);

// ---- Drives ----

// Any request of the control protocol. After 0, `*reply` is the whole reply, to be given back with
// TS3_FREE; else it is null. A negative `timeout_ms` means no limit.
TS_EXPORT int TS3_REQUEST(const char* request, char** reply, int timeout_ms);
TS_EXPORT void TS3_FREE(char* reply);

TS_EXPORT int TS3_GET_DRIVE_LIST(char* out, int* len, long long luid_low, long long luid_high);
TS_EXPORT int TS3_FSKIT_STATUS(char* out, int* len);

// ---- A storage without a mount ----

// Signs in, however long that takes, and returns the connection's id. The last three arguments may
// be null. Here the text, the connection's protocol_info, does end in a zero; when it doesn't fit,
// `*len` becomes the capacity that is needed and no connection is left.
TS_EXPORT int TS3_PROTOCOL_CREATE(const char* type, const char* connect_info,
                                  const char* option_info, const char* protocol_info, char* out,
                                  int* len);
// A `param` that is no JSON is left out.
TS_EXPORT int TS3_PROTOCOL_COMMAND(int connect_id, const char* cmd, const char* param, char* out,
                                   int* len);
TS_EXPORT int TS3_PROTOCOL_DESTROY(int connect_id);

// ---- File locks. `path` is the file's path on the server. ----

TS_EXPORT int TFLS_CREATE_SESSION(const char* channel, const char* user_token);
TS_EXPORT int TFLS_DESTROY_SESSION(const char* channel);
// 0 when it is connected, else kConnectFailed.
TS_EXPORT int TFLS_IS_CONNECTED_CHANNEL(const char* channel);
TS_EXPORT int TFLS_GET_LOCKED_FILE_LIST(const char* channel, int drive_id, char* out, int* len);
// A refusal is the lock service's own, positive code. `file_id` may be null.
TS_EXPORT int TFLS_LOCK_FILE_IN_DRIVEID(const char* channel, const char* device_guid, int drive_id,
                                        const char* path, const char* file_id);
// Only the low byte of `force` counts, since some callers pass a bool.
TS_EXPORT int TFLS_UNLOCK_FILE_IN_DRIVEID(const char* channel, const char* device_guid,
                                          int drive_id, const char* path, int force);
