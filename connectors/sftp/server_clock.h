#pragma once

#include <ctime>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "connectors/ftpcore/listing_line.h"

namespace _SFTP {

// How far a server's listings are ahead of the true time. They tell the wall clock of its zone, so
// where that has summer time, it depends on the time itself. Thread-safe; `ask` is called unlocked.
class ServerClock {
 public:
  // The true time of a listed item, from the server.
  using Ask = std::function<std::optional<time_t>(const _FTP::ListedItem&)>;

  // Asks for as many of these items as it takes to place them all: mostly for none.
  void Study(const std::vector<_FTP::ListedItem>& items, const Ask& ask);

  // 0 as long as nothing is known.
  time_t OffsetAt(time_t listed) const { return Find(listed).seconds; }

 private:
  using Files = std::span<const _FTP::ListedItem* const>;
  struct Offset {
    time_t seconds = 0;
    bool certain = false;  // It was measured about then, or the same before and after.
  };

  bool HasBegun(const std::vector<_FTP::ListedItem>& items, const Ask& ask);
  void StudyFiles(Files by_time, const Ask& ask, int& questions);
  Offset Find(time_t listed) const;
  void Learn(time_t listed, time_t offset);

  mutable std::mutex mutex_;
  std::map<time_t, time_t> offsets_;  // by the listed times at which they were measured
};

}  // namespace _SFTP
