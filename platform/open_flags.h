// The flags of an open call, by the numbers that the file system library uses on every system.
#pragma once

#include <string>

namespace platform {

enum OpenFlag : int {
  kOpenWriteOnly = 0x1,
  kOpenReadWrite = 0x2,
  kOpenNonBlocking = 0x4,
  kOpenAppend = 0x8,
  kOpenNoFollow = 0x100,
  kOpenCreate = 0x200,
  kOpenTruncate = 0x400,
  kOpenExclusive = 0x800,
  kOpenCloseOnExec = 0x1000000,
};

// From this system's O_ flags; those without a name above are dropped.
int TranslateOpenFlags(int native_flags);

// "O_RDONLY, O_WRONLY, O_CREAT", for the log.
std::string DescribeOpenFlags(int flags);

}  // namespace platform
