#pragma once

#include <chrono>
#include <functional>

#include "common/semaphore.h"
#include "fileview/transfers/file_operation.h"

// The new files that were chosen at once for one folder. There may be hundreds, and each that is
// being sent takes several descriptors, so they take turns. A turn may come late, so a name that
// was free is looked at again: many servers replace what has it.
class NewFiles {
 public:
  // `present` is what the folder holds now. It is listed again once that is older than `age`.
  NewFiles(std::string folder_id, FileRecords present, std::chrono::milliseconds age)
      : folder_id_(std::move(folder_id)), age_(age), present_(std::move(present)) {}

  // Waits for a turn and calls `send`. ALREADY_EXISTS when the name has been taken meanwhile.
  AERROR Send(IProtocol_V2& protocol, const FileOperation& transfer, const std::string& name,
              const std::function<AERROR()>& send);

 private:
  using Clock = std::chrono::steady_clock;

  AERROR Check(IProtocol_V2& protocol, const FileOperation& transfer, const std::string& name);

  const std::string folder_id_;
  const std::chrono::milliseconds age_;
  Semaphore turns_{3};
  std::mutex mutex_;
  FileRecords present_;
  Clock::time_point listed_ = Clock::now();
};
