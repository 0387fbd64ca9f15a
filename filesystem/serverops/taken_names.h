// Which names the folders on the server have: for uploads of new files to where such a file
// replaces whatever has its name. To look each of them up would take as long as to send a small
// one; one listing serves all that wait.
#pragma once

#include <chrono>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>
#include <utility>

#include "common/protocol.h"
#include "platform/clock.h"

// Thread-safe; the lock is a leaf.
class TakenNames {
 public:
  static TakenNames& Instance();

  // Whether the folder may have an item of that name; true also when no listing tells that was
  // asked for within `fresh`. Lists it as often as can be in a tenth of the time: what somebody
  // makes after a listing isn't spared.
  bool MayHave(IProtocol_V2& server, const std::string& folder_id, const std::string& name,
               std::chrono::milliseconds fresh);
  // A new connector may have the address of one that is gone.
  void Forget(const IProtocol_V2& server);

 private:
  using Names = std::unordered_set<std::string>;
  struct Listing {
    platform::TimePoint asked;
    std::shared_future<std::unique_ptr<const Names>> names;  // Null when it has failed.
    platform::TimePoint next = platform::TimePoint::max();   // Not before its end.
  };

  std::mutex lock_;
  std::map<std::pair<const IProtocol_V2*, std::string>, Listing> listings_;
};
