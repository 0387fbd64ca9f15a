#pragma once

#include <string>

#include "cache/fetch_threads.h"
#include "cache/folder.h"
#include "cache/link_meter.h"
#include "cache/quota_watch.h"
#include "cache/space.h"

namespace cache {

// What the objects of one cache share. They keep it alive: a holder may outlast the cache.
struct Resources {
  Resources(const std::string& path, long long limit)
      : folder(path),
        space(
            limit, [this] { watch.Wake(); }, path),
        watch(space, path) {}

  Folder folder;
  Space space;
  QuotaWatch watch;
  LinkMeter link;
  FetchThreads threads;
};

}  // namespace cache
