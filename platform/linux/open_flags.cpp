#include "platform/open_flags.h"

#include <fcntl.h>

namespace platform {
namespace {

struct FlagName {
  int native;
  OpenFlag flag;
  const char* name;
};

constexpr FlagName kFlags[] = {
    {O_WRONLY, kOpenWriteOnly, "O_WRONLY"},       {O_RDWR, kOpenReadWrite, "O_RDWR"},
    {O_APPEND, kOpenAppend, "O_APPEND"},          {O_CREAT, kOpenCreate, "O_CREAT"},
    {O_TRUNC, kOpenTruncate, "O_TRUNC"},          {O_EXCL, kOpenExclusive, "O_EXCL"},
    {O_NONBLOCK, kOpenNonBlocking, "O_NONBLOCK"}, {O_NOFOLLOW, kOpenNoFollow, "O_NOFOLLOW"},
    {O_CLOEXEC, kOpenCloseOnExec, "O_CLOEXEC"},
};

}  // namespace

int TranslateOpenFlags(int native_flags) {
  int flags = 0;
  for (const FlagName& known : kFlags) {
    if (native_flags & known.native) flags |= known.flag;
  }
  return flags;
}

std::string DescribeOpenFlags(int flags) {
  std::string text = "O_RDONLY";
  for (const FlagName& known : kFlags) {
    if (flags & known.flag) text.append(", ").append(known.name);
  }
  return text;
}

}  // namespace platform
