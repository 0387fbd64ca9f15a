#include "service/drives/mount_point_client.h"

#include "common/control/result_codes.h"
#include "common/log.h"
#include "platform/helper_channel.h"
#include "platform/system.h"

namespace {

int AskHelper(platform::HelperOperation operation, const char* verb, const std::string& name) {
  const auto answer = platform::CallMountPointHelper(operation, name);
  if (!answer) {
    TS_LOG(ERROR, kLogService, "tsmountd unreachable: %s", platform::ErrorText(errno).c_str());
  }
  const int result = answer.value_or(ret_code::kHelperUnreachable);
  TS_LOG(DEBUG, kLogService, "tsmountd %s %s -> %d", verb, name.c_str(), result);
  return result;
}

}  // namespace

int MountPoint_Create(const std::string& name) {
  return AskHelper(platform::HelperOperation::kCreate, "create", name);
}

int MountPoint_Remove(const std::string& name) {
  return AskHelper(platform::HelperOperation::kRemove, "remove", name);
}
