// Our own channel between libfuse and /dev/fuse.
//
// libfuse 2.9 speaks the protocol of 2012. This channel agrees three later things with the kernel
// behind its back: lookups in one folder run side by side, a request carries up to 1 MiB, and a
// folder is read together with its entries' attributes.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "platform/linux/tsfuse/libfuse.h"

namespace platform::tsfuse {

class Channel {
 public:
  static constexpr size_t kMaxTransfer = 1 << 20;
  static constexpr size_t kBufferSize = kMaxTransfer + 4096;

  explicit Channel(int device) : device_(device) {}

  // Its counterpart in libfuse, which the session that it is added to destroys. Null without
  // memory.
  fuse_chan* NewLibfuseChannel();

  // Waits for the next request and answers its length; 0 when the volume has gone, or after
  // StopReceiving. That doesn't end a wait: a signal to the thread must.
  size_t Receive(std::span<char> buffer);
  void StopReceiving() { stopped_ = true; }
  bool IsConnected() const;

  // The kernel's number for the request that this thread received last.
  static uint64_t LastReceived();
  // Fails that request behind the back of libfuse, whose own answer the kernel will then refuse.
  static void AnswerEarly(fuse_chan* channel, uint64_t request, int error);

 private:
  static int Send(fuse_chan* channel, const iovec parts[], size_t count);
  int SendInitReply(const iovec parts[]) const;
  int Write(const iovec parts[], size_t count) const;

  const int device_;
  std::atomic<uint64_t> init_request_ = 0;
  std::atomic<uint32_t> offered_ = 0;
  std::atomic<bool> stopped_ = false;
};

}  // namespace platform::tsfuse
