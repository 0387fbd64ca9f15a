#include "platform/wakeup.h"

#include <sys/eventfd.h>

#include <cerrno>
#include <system_error>

namespace platform {

Wakeup::Wakeup() : fd_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (!fd_) throw std::system_error(errno, std::generic_category(), "eventfd");
}

void Wakeup::Signal() const { eventfd_write(fd_.get(), 1); }

void Wakeup::Reset() const {
  eventfd_t count;
  eventfd_read(fd_.get(), &count);
}

}  // namespace platform
