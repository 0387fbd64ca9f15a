#pragma once

#include "platform/unique_fd.h"

namespace platform {

// A descriptor that any thread can make readable, to end another thread's `poll`.
class Wakeup {
 public:
  // Throws std::system_error when the process is out of descriptors.
  Wakeup();

  int fd() const { return fd_.get(); }
  // Readable from now until `Reset()`. Safe inside a signal handler.
  void Signal() const;
  void Reset() const;

 private:
  UniqueFd fd_;
};

}  // namespace platform
