// What all nodes below one root share.
#pragma once

#include <atomic>
#include <mutex>

#include "common/protocol.h"
#include "filesystem/tree/list_ahead.h"

struct TreeContext {
  explicit TreeContext(unsigned long long features)
      : follows_changes(features & (kFeatureReportsChanges | kFeatureAsyncListing)),
        lists_in_background(features & kFeatureAsyncListing) {}

  // Read once: the connector's word lacks the second bit while background listing is off.
  const bool follows_changes;
  const bool lists_in_background;

  std::atomic<bool> has_listed_dot_name = false;
  ListAhead list_ahead;

  std::mutex foreground_lock;
  int foreground_listings = 0;  // Those for which background listing is switched off.
};
