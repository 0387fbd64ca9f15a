#include "browse/result.h"

#include <cstdlib>
#include <cstring>

#include "common/json_of.h"

namespace tsbr {

tsbr_code MapAError(AERROR result) {
  using enum AERROR;
  switch (result) {
    case SUCCESS:
      return TSBR_OK;
    case INVALID_PARAMETER:
    case INVALID_NAME:
    case BAD_ARGUMENTS:
      return TSBR_INVALID_ARGUMENT;
    case ACCESS_VIOLATION:
    case ACCESS_DENIED:
    case NO_ACCESS:
    case NO_PRIVILEGE:
    case FS_NEED_AUTHORIZE:
    case AUTH_FAILED:
    case AUTH_RETRY:
    case AUTH_INVALID_APP:
    case AUTH_KEY_NOT_FOUND:
    case AUTH_WAIT:
      return TSBR_ACCESS_DENIED;
    case MULTI_FACTOR_REQUIRED:
    case AUTH_WAIT_FOR_APPROVAL:
      return TSBR_SECOND_FACTOR_REQUIRED;
    case PATH_NOT_FOUND:
    case INVALID_DIRECTORY:
      return TSBR_PATH_NOT_FOUND;
    case FILE_NOT_FOUND:
      return TSBR_FILE_NOT_FOUND;
    case FILE_EXISTS:
    case ALREADY_EXISTS:
      return TSBR_ALREADY_EXISTS;
    case DIR_NOT_EMPTY:
      return TSBR_DIR_NOT_EMPTY;
    case TIMEDOUT:
    case RETRY:    // The server has stayed too busy,
    case PENDING:  // or had no session free.
    case SOCK_TIMEOUT:
    case SOCK_PROXY_CONNECTION_TIMEOUT:
      return TSBR_TIMED_OUT;
    case CANCEL:
    case READ_CANCELED:
    case UPLOAD_CANCELED:
    case AUTH_CANCEL:
      return TSBR_CANCELLED;
    case NOT_SUPPORTED:
    case INVALID_FUNCTION:
      return TSBR_NOT_SUPPORTED;
    case FILE_OPEN_FAILED:
    case FILE_READ_FAILED:
    case FILE_WRITE_FAILED:
    case FILE_SEEK_FAILED:
    case SAVE_FAILED:
    case OPEN_FAILED:
      return TSBR_IO_FAILED;
    case NET_WRITE_FAILED:
    case SERVER_NOT_FOUND:
    case SERVER_CONNECT_FAILED:
    case SERVER_REFUSED:
      return TSBR_NETWORK;
    default:
      constexpr int kFirstSocketCode = 8000;
      return result >= kFirstSocketCode && result <= SOCK_UNKNOWN ? TSBR_NETWORK : TSBR_OTHER;
  }
}

char* DupToHeap(const std::string& text) { return strdup(text.c_str()); }

JsonObject ErrorObject(tsbr_code code, const std::string& message, AERROR cause) {
  return JsonOf({{"code", int{code}}, {"aerror", int{cause}}, {"msg", message}});
}

char* Ok(JsonObject members) {
  members.Insert("ok", true);
  return DupToHeap(Dump(members));
}

char* Fail(tsbr_code code, const std::string& message, AERROR cause) {
  return DupToHeap(Dump(JsonOf({{"ok", false}, {"error", ErrorObject(code, message, cause)}})));
}

}  // namespace tsbr

void tsbr_free_buf(const char* text) { free(const_cast<char*>(text)); }
