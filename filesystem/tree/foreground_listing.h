#pragma once

#include <mutex>

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/tree/tree_context.h"

// Switches a connector's background listing off for as long as any of these lives.
class ForegroundListing {
 public:
  ForegroundListing(TreeContext& tree, IProtocol_V2& connector)
      : tree_(tree), connector_(connector) {
    std::lock_guard lock(tree_.foreground_lock);
    if (tree_.foreground_listings++ == 0) Switch("off");
  }
  ForegroundListing(const ForegroundListing&) = delete;
  ForegroundListing& operator=(const ForegroundListing&) = delete;
  ~ForegroundListing() {
    std::lock_guard lock(tree_.foreground_lock);
    if (--tree_.foreground_listings == 0) Switch("on");
  }

 private:
  void Switch(const char* value) {
    const AERROR result = CallProtocol(
        connector_, nullptr, [&](char**) { return connector_.SetOpt("async_filelist", value); });
    if (result != AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogFileSystem, "async_filelist %s => %s", value, GetAERRORA(result));
    }
  }

  TreeContext& tree_;
  IProtocol_V2& connector_;
};
