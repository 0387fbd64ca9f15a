#include "platform/volume_events.h"

#include <fcntl.h>
#include <poll.h>

#include <climits>
#include <cstring>

#include "platform/linux/unix_address.h"
#include "platform/mounts.h"

// A request is one datagram that holds the mount point.

namespace platform {
namespace {

constexpr uid_t kRootUid = 0;

// An abstract name: it needs no folder of the user's and goes with the process.
UnixAddress WatcherAddress(uid_t user) {
  return UnixAddress('\0' + ("com.orvel.Tessara3.volumes." + std::to_string(user)));
}

UniqueFd NewSocket() {
  return UniqueFd(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

bool IsFromTrustedUser(const msghdr& message) {
  const cmsghdr* control = CMSG_FIRSTHDR(&message);
  if (!control || control->cmsg_type != SCM_CREDENTIALS) return false;
  ucred sender;
  std::memcpy(&sender, CMSG_DATA(control), sizeof sender);
  return sender.uid == getuid() || sender.uid == kRootUid;
}

}  // namespace

std::optional<VolumeEvents> VolumeEvents::Open() {
  UniqueFd table(open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC));
  UniqueFd requests = NewSocket();
  const UnixAddress address = WatcherAddress(getuid());
  const int on = 1;
  if (!table || !requests ||
      setsockopt(requests.get(), SOL_SOCKET, SO_PASSCRED, &on, sizeof on) != 0 ||
      bind(requests.get(), address.get(), address.size()) != 0) {
    return std::nullopt;
  }
  return VolumeEvents(std::move(table), std::move(requests));
}

void VolumeEvents::Wait(std::chrono::milliseconds timeout) const {
  pollfd sources[] = {{table_.get(), POLLPRI, 0}, {requests_.get(), POLLIN, 0}};
  poll(sources, std::size(sources), static_cast<int>(timeout.count()));
}

std::optional<std::string> VolumeEvents::NextUnmountRequest() const {
  for (;;) {
    char path[PATH_MAX];
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred))];
    iovec content{path, sizeof path};
    msghdr message{.msg_iov = &content,
                   .msg_iovlen = 1,
                   .msg_control = control,
                   .msg_controllen = sizeof control};
    const ssize_t size = recvmsg(requests_.get(), &message, 0);
    if (size < 0) return std::nullopt;
    if (size > 0 && IsFromTrustedUser(message)) return std::string(path, size);
  }
}

void AnnounceUnmount(const std::string& mount_point) {
  const auto volume = FindMount(mount_point);
  if (!volume) return;
  const UnixAddress address = WatcherAddress(volume->fuse_owner);
  sendto(NewSocket().get(), volume->path.data(), volume->path.size(), 0, address.get(),
         address.size());
}

}  // namespace platform
