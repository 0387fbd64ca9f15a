// What all nodes below one root share.
#pragma once

#include <atomic>
#include <mutex>

#include "filesystem/tree/list_ahead.h"

struct TreeContext {
  std::atomic<bool> has_listed_dot_name = false;
  ListAhead list_ahead;
  std::atomic<int> vain_waits = 0;  // For listings, since one last ended.

  std::mutex foreground_lock;
  int foreground_listings = 0;  // Those for which background listing is switched off.
};
