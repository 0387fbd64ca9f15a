#pragma once

#include <memory>
#include <vector>

#include "common/host_interfaces.h"

// Collects a listing, in order. For one thread.
class FileList final : public IFileList {
 public:
  AERROR AddFile(const _FS_FILE_V2* file) override {
    if (file) files_.push_back(std::make_shared<_FS_FILE_V2>(*file));
    return AERROR::SUCCESS;
  }

  const std::vector<std::shared_ptr<_FS_FILE_V2>>& GetFileList() const { return files_; }

 private:
  std::vector<std::shared_ptr<_FS_FILE_V2>> files_;
};
