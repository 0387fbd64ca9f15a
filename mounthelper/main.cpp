// The mount-point helper. It runs as root until it is stopped, and makes and removes the folders
// under /Volumes for the mount service that is installed beside it, and for no other program.
#include <cstdlib>
#include <iostream>

#include "common/path.h"
#include "mounthelper/helper_log.h"
#include "mounthelper/mount_point_policy.h"
#include "mounthelper/mount_point_service.h"
#include "platform/helper_channel.h"
#include "platform/process.h"

namespace {

int Answer(const platform::HelperRequest& request) {
  HELPER_LOG(LOG_INFO, "accepted (peer verified per message above) uid=%u pid=%d", request.uid,
             request.pid);
  const MountPointService service(request.uid);
  return request.operation == platform::HelperOperation::kCreate
             ? service.CreateMountPoint(request.name)
             : service.RemoveMountPoint(request.name);
}

}  // namespace

int main(int argc, char** argv) {
  // An argument names another service than the program's file does.
  const std::string name = MachServiceName(argc > 0 ? argv[argc - 1] : "");
  const auto listener = platform::HelperListener::Open(name);
  if (!listener) {
    std::cerr << "tsmountd cannot listen on " << name << ": " << platform::ErrorText(errno) << "\n";
    return EXIT_FAILURE;
  }
  HELPER_LOG(LOG_INFO, "tsmountd listening on %s", name.c_str());
  listener->Serve(JoinPath(ParentPath(platform::ExecutablePath()), "ts3svc"), Answer);
}
