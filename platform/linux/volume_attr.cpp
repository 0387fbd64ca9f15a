#include "platform/volume_attr.h"

#include <sys/xattr.h>

namespace platform {
namespace {

int SetPart(const std::string& path, const std::string& name, std::string_view part) {
  return setxattr(path.c_str(), name.c_str(), part.data(), part.size(), 0) == 0 ? 0 : errno;
}

int AppendPart(const std::string& path, const std::string& name, std::string& value) {
  char part[kAttrPartSize];
  const ssize_t size = getxattr(path.c_str(), name.c_str(), part, sizeof part);
  if (size < 0) return errno == E2BIG ? ERANGE : errno;
  value.append(part, size);
  return 0;
}

}  // namespace

int SetVolumeAttr(const std::string& path, const std::string& name, std::string_view value) {
  if (value.size() >= kAttrPartSize) {
    if (const int error = SetPart(path, name + kAttrRestSuffix, value.substr(kAttrPartSize))) {
      return error;
    }
  }
  return SetPart(path, name, value.substr(0, kAttrPartSize));
}

int GetVolumeAttr(const std::string& path, const std::string& name, std::string& value) {
  value.clear();
  if (const int error = AppendPart(path, name, value)) return error;
  return value.size() == kAttrPartSize ? AppendPart(path, name + kAttrRestSuffix, value) : 0;
}

int RemoveVolumeAttr(const std::string& path, const std::string& name) {
  return removexattr(path.c_str(), name.c_str()) == 0 ? 0 : errno;
}

}  // namespace platform
