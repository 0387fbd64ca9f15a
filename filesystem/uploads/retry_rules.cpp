#include "filesystem/uploads/retry_rules.h"

#include <algorithm>

namespace {

constexpr unsigned long long kMaxRetries = 5;
constexpr unsigned long long kMinRewinds = 2;
constexpr unsigned long long kMaxBackoffMs = 30'000;
constexpr int kLastSignInCode = 7999;

}  // namespace

bool IsHardUploadFailure(AERROR result) {
  switch (result) {
    case AERROR::SUCCESS:
    case AERROR::FAILED:
    case AERROR::RETRY:
    case AERROR::INSUFFICIENT_BUFFER:
    case AERROR::FOLDER_CREATION_FAILED:
    case AERROR::FILE_WRITE_FAILED:
    case AERROR::RETRY_UPLOAD:
    case AERROR::DEVICE_NOT_READY:
    case AERROR::OPEN_FAILED:
    case AERROR::DELETE_PENDING:
    case AERROR::PENDING:
    case AERROR::NET_WRITE_FAILED:
    case AERROR::HANDLE_EOF:
      return false;
    case AERROR::SOCK_ACCESS_ERROR:
    case AERROR::SOCK_PROXY_AUTH_REQUIRED:
    case AERROR::SOCK_SSL_HANDSHAKE_FAILED:
    case AERROR::SERVER_CONNECT_FAILED:
      return true;
    default:
      // The other general codes, and those of queue, drive, cache, certificates, JSON and sign-in.
      return (result > AERROR::SUCCESS && result < AERROR::TIMEDOUT) ||
             (result >= AERROR::ASYNCQ_STOPPED && result <= kLastSignInCode);
  }
}

unsigned long long UploadRetryCount(const _FS_SETTINGS& settings) {
  return std::min(settings.upload_retry_count, kMaxRetries);
}

unsigned long long UploadRewindCount(const _FS_SETTINGS& settings) {
  return std::max(UploadRetryCount(settings), kMinRewinds);
}

unsigned long long UploadRetryBackoffMs(const _FS_SETTINGS& settings, unsigned long long failures) {
  unsigned long long pause = settings.upload_retry_backoff;
  for (; failures > 1 && pause < kMaxBackoffMs; --failures) pause *= 2;
  return std::min(pause, kMaxBackoffMs);
}
