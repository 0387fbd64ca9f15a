#include "common/aerror.h"

#include <cerrno>

const char* GetAERRORA(AERROR code) {
  switch (code) {
#define TS_CASE(name, number) \
  case AERROR::name:          \
    return "AERROR::" #name;
    TS_NAMED_RESULTS(TS_CASE)
#undef TS_CASE
    default:
      return "Unknown";
  }
}

int ConvertAERROR(AERROR code) {
  switch (code) {
    case AERROR::SUCCESS:
      return 0;
    case AERROR::FILE_NOT_FOUND:
      return -ENOENT;
    case AERROR::ACCESS_DENIED:
    case AERROR::NO_ACCESS:
    case AERROR::NO_PRIVILEGE:
    case AERROR::SHARING_VIOLATION:
      return -EACCES;
    case AERROR::FILE_EXISTS:
    case AERROR::ALREADY_EXISTS:
      return -EEXIST;
    case AERROR::INVALID_NAME:
      return -EINVAL;
    case AERROR::READ_ONLY_FILE:
    case AERROR::WRITE_PROTECT:
      return -EROFS;
    case AERROR::NOT_SUPPORTED:
      return -ENOTSUP;
    case AERROR::TIMEDOUT:
      return -ETIMEDOUT;
    case AERROR::CACHE_WRITE_FAILED:
      return -ENOSPC;
    case AERROR::DIR_NOT_EMPTY:
      return -ENOTEMPTY;
    default:
      return -EIO;
  }
}
