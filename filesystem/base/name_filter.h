// Which files stay on this machine and are never uploaded.
#pragma once

#include <string>
#include <vector>

#include "common/ref_object.h"

struct IFSFilter : IRefObject {
  virtual bool IsOfflineOnly(const char* process, const char* name) = 0;
  // Whether the process's files are uploaded while they are written.
  virtual bool IsRealtimeUploadProcess(const char* process) = 0;
  // A wildcard pattern for the names of every process. Only before the filter is in use.
  virtual void AddPattern(const char* pattern) = 0;
  virtual ~IFSFilter() = default;
};

// Keeps the desktop's and the editors' scratch files local. Case is ignored.
class DefaultFilter final : public IFSFilter {
 public:
  DefaultFilter(bool realtime, bool upload_tmp_files);

  void Release() override { delete this; }
  bool IsOfflineOnly(const char* process, const char* name) override;
  bool IsRealtimeUploadProcess(const char* process) override;
  void AddPattern(const char* pattern) override;

 private:
  const bool realtime_;
  std::vector<std::string> patterns_;
  std::vector<std::string> realtime_processes_;  // Nothing names one yet.
};
