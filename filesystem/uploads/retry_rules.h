// Which failed uploads are tried again, how often and after which pause.
#pragma once

#include "common/aerror.h"
#include "filesystem/base/settings.h"

// The pause before the file is sent again because the connector asked for that (RETRY_UPLOAD).
inline constexpr unsigned long long kRewindPauseMs = 200;

// No retry can mend it.
bool IsHardUploadFailure(AERROR result);

// How often an upload is repeated after transient failures, and at the connector's request.
unsigned long long UploadRetryCount(const _FS_SETTINGS& settings);
unsigned long long UploadRewindCount(const _FS_SETTINGS& settings);

// The pause after that many transient failures, counted from 1.
unsigned long long UploadRetryBackoffMs(const _FS_SETTINGS& settings, unsigned long long failures);
