#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "filesystem/serverops/server_op.h"

class FileOperation;

// An editor has renamed its document to a backup name, written the document anew and now deletes
// the backup. This DeleteGuard has that stay on the server until the new document is there, and for
// good when its upload fails or is given up.
class BackupGuard {
 public:
  BackupGuard(std::shared_ptr<FileOperation> document, std::string backup_id);

  GuardAnswer operator()(GuardQuestion question);

 private:
  using Clock = std::chrono::steady_clock;

  UploadProbe Probe();
  long long WaitedMs() const;

  std::shared_ptr<FileOperation> document_;
  std::string backup_id_;
  Clock::time_point start_ = Clock::now();
  std::optional<Clock::time_point> failed_since_;
};

// The same guard, or none, but only what is known here is deleted.
DeleteGuard OnlyIfKnown(DeleteGuard guard);
