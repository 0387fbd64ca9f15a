#include "filesystem/serverops/outages.h"

bool MayBeOutage(AERROR result) {
  switch (result) {
    case AERROR::FAILED:
    case AERROR::RETRY:
    case AERROR::TIMEDOUT:
    case AERROR::FILE_WRITE_FAILED:
    case AERROR::RETRY_UPLOAD:
    case AERROR::DEVICE_NOT_READY:
    case AERROR::NET_WRITE_FAILED:
      return true;
    default:
      return false;
  }
}

bool IsNoWord(AERROR result) {
  const bool is_for_user = result == AERROR::AUTH_FAILED || result == AERROR::AUTH_RETRY ||
                           result == AERROR::CERT_INVALID || result == AERROR::CERT_NEED_CONFIRM;
  return MayBeOutage(result) || is_for_user || result == AERROR::PENDING ||
         result == AERROR::SERVER_CONNECT_FAILED;
}
