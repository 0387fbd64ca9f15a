// The result code of the whole system. It crosses library boundaries by value; inside a module it
// may also be thrown by value.
#pragma once

// The names reach the user interface as texts, so they are as fixed as the numbers.
#define TS_NAMED_RESULTS(X)              \
  X(SUCCESS, 0)                          \
  X(FAILED, 1)                           \
  X(RETRY, 2)                            \
  X(CANCEL, 3)                           \
  X(ACCESS_VIOLATION, 4)                 \
  X(INSUFFICIENT_BUFFER, 5)              \
  X(INVALID_PARAMETER, 6)                \
  X(FOLDER_CREATION_FAILED, 7)           \
  X(NOT_SUPPORTED, 8)                    \
  X(FILE_OPEN_FAILED, 9)                 \
  X(FILE_READ_FAILED, 10)                \
  X(FILE_WRITE_FAILED, 11)               \
  X(FILE_SEEK_FAILED, 12)                \
  X(READ_CANCELED, 13)                   \
  X(UPLOAD_CANCELED, 14)                 \
  X(RETRY_UPLOAD, 15)                    \
  X(SAVE_TO_LOCAL, 16)                   \
  X(SAVE_FAILED, 17)                     \
  X(DEVICE_NOT_READY, 18)                \
  X(FILE_NOT_FOUND, 19)                  \
  X(PATH_NOT_FOUND, 20)                  \
  X(CAN_NOT_MAKE, 21)                    \
  X(FILE_EXISTS, 22)                     \
  X(ALREADY_EXISTS, 23)                  \
  X(ACCESS_DENIED, 24)                   \
  X(INVALID_NAME, 25)                    \
  X(OPEN_FAILED, 26)                     \
  X(NO_ACCESS, 27)                       \
  X(INVALID_USER_BUFFER, 28)             \
  X(INVALID_HANDLE, 29)                  \
  X(INVALID_DIRECTORY, 30)               \
  X(DELETE_PENDING, 31)                  \
  X(PENDING, 32)                         \
  X(NO_PRIVILEGE, 33)                    \
  X(NET_WRITE_FAILED, 34)                \
  X(HANDLE_EOF, 35)                      \
  X(DIR_NOT_EMPTY, 36)                   \
  X(SHARING_VIOLATION, 37)               \
  X(INVALID_FUNCTION, 38)                \
  X(READ_ONLY_FILE, 39)                  \
  X(WRITE_PROTECT, 40)                   \
  X(BAD_ARGUMENTS, 41)                   \
  X(MULTI_FACTOR_REQUIRED, 42)           \
  X(TIMEDOUT, 43)                        \
  X(ASYNCQ_STOPPED, 1000)                \
  X(ASYNCQ_NULLOBJECT, 1001)             \
  X(FS_ALREADY_AUTHORIZED, 2002)         \
  X(FS_ALREADY_MOUNTED, 2003)            \
  X(FS_INVALID_LETTER, 2004)             \
  X(FS_DRIVER_ERROR, 2006)               \
  X(FS_MOUNT_ERROR, 2008)                \
  X(FS_UNMOUNT_EXIST_UPLOADING, 2011)    \
  X(FS_INITIALIZE_FIRST, 2012)           \
  X(FS_NEED_AUTHORIZE, 2014)             \
  X(CACHE_INVALID_OPEN_MODE, 3002)       \
  X(CACHE_NOT_OPENED, 3005)              \
  X(CACHE_READ_FAILED, 3006)             \
  X(CACHE_WRITE_FAILED, 3007)            \
  X(CERT_INVALID, 4002)                  \
  X(CERT_NEED_CONFIRM, 4003)             \
  X(CERT_ISSUER_NOT_FOUND, 4004)         \
  X(JSON_ERROR, 6000)                    \
  X(JSON_PARSE_FAILED, 6001)             \
  X(AUTH_ERROR, 7000)                    \
  X(AUTH_RETRY, 7001)                    \
  X(AUTH_CANCEL, 7002)                   \
  X(AUTH_FAILED, 7003)                   \
  X(AUTH_INVALID_APP, 7005)              \
  X(AUTH_KEY_NOT_FOUND, 7006)            \
  X(SOCK_CONNECTION_REFUSED, 8001)       \
  X(SOCK_REMOTE_HOST_CLOSED, 8002)       \
  X(SOCK_HOST_NOT_FOUND, 8003)           \
  X(SOCK_ACCESS_ERROR, 8004)             \
  X(SOCK_RESOURCE_ERROR, 8005)           \
  X(SOCK_TIMEOUT, 8006)                  \
  X(SOCK_DATAGRAM_TOO_LARGE, 8007)       \
  X(SOCK_NETWORK_ERROR, 8008)            \
  X(SOCK_ADDRESS_IN_USE, 8009)           \
  X(SOCK_ADDRESS_NOT_AVAILABLE, 8010)    \
  X(SOCK_UNSUPPORTED_OPERATION, 8011)    \
  X(SOCK_UNFINISHED_OPERATION, 8012)     \
  X(SOCK_PROXY_AUTH_REQUIRED, 8013)      \
  X(SOCK_SSL_HANDSHAKE_FAILED, 8014)     \
  X(SOCK_PROXY_CONNECTION_REFUSED, 8015) \
  X(SOCK_PROXY_CONNECTION_CLOSED, 8016)  \
  X(SOCK_PROXY_CONNECTION_TIMEOUT, 8017) \
  X(SOCK_PROXY_NOT_FOUND, 8018)          \
  X(SOCK_PROXY_PROTOCOL_ERROR, 8019)     \
  X(SOCK_OPERATION_ERROR, 8020)          \
  X(SOCK_SSL_INTERNAL_ERROR, 8021)       \
  X(SOCK_SSL_INVALID_USER_DATA, 8022)    \
  X(SOCK_TEMPORARY_ERROR, 8023)          \
  X(SOCK_UNKNOWN, 8024)

// Unscoped, so that it compares with an int; in a namespace, because the bare names would clash.
namespace result_codes {
enum AERROR : int {
#define TS_ENUMERATOR(name, number) name = number,
  TS_NAMED_RESULTS(TS_ENUMERATOR)
#undef TS_ENUMERATOR

  // These have no text: GetAERRORA answers "Unknown".
  JSON_NO_VALUE = 6002,
  JSON_NO_NAME = 6003,
  AUTH_WAIT = 7007,
  AUTH_WAIT_FOR_APPROVAL = 7008,
  SERVER_NOT_FOUND = 9001,
  SERVER_CONNECT_FAILED = 9002,
  SERVER_REFUSED = 9003,
};
}  // namespace result_codes
using result_codes::AERROR;

// "AERROR::" and the code's name, or "Unknown". The text is static.
const char* GetAERRORA(AERROR code);

// The negative errno by which the kernel is told; -EIO for a code without one of its own.
int ConvertAERROR(AERROR code);
