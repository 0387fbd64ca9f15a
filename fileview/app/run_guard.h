#pragma once

#include <QLockFile>
#include <QString>

#include "platform/export.h"

// Lets one process at a time run under a key. Beside the lock of a process that has ended, it takes
// over one written on another machine and an unreadable one that is five seconds old. One thread.
class TS_VISIBLE RunGuard {
 public:
  explicit RunGuard(const QString& key);

  bool TryToRun();          // Whether this guard holds the lock afterwards.
  bool IsAnotherRunning();  // Leaves this guard as it was.
  void Release();           // Also done at its end.

  bool ShouldReclaim() const;
  bool IsUnparsableLockOld() const;

 private:
  const QString path_;
  QLockFile lock_;
};
