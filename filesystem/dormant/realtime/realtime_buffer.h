#pragma once

#include <chrono>

#include "common/host_interfaces.h"

// How often those who wait around such a buffer look at what no event tells them.
inline constexpr std::chrono::milliseconds kRealtimeCheck{10};

// Lies between a program that writes a file and the upload that sends it meanwhile. One thread may
// write while another reads.
struct IRealtimeBuffer : ICacheIO {
  virtual ~IRealtimeBuffer() = default;

  // Closes the upload's handle, which ends a waiting Read. True when it was still open.
  virtual bool AbortUpload() = 0;
  virtual long long Unconsumed() = 0;  // Written and not yet read.
  virtual bool IsAllWritten() = 0;
};
