#pragma once

#include <QSet>
#include <map>

#include "ui/browse/browse_session.h"
#include "ui/state/clock.h"

namespace ui {

class ProtocolFileRepository;

// Tells an upload or a move whether its name is still free: it may have waited or run for hours,
// and most servers replace without a word. A small folder is listed for each question. The listing
// of a large one answers several, for a moment, or filling it would take quadratic time.
class TakenNames {
 public:
  TakenNames(Clock& clock, ProtocolFileRepository& repository)
      : clock_(clock), repository_(repository) {}

  // In any case or normal form. `drive` holds its session. Throws as listWhole does.
  // With `afresh` only a new listing will do.
  Task<bool> contains(DriveAccess drive, QString path, bool afresh);

 private:
  struct Recent {
    QSet<QString> keys;
    int answers_left = 0;
    Timer expiry;
  };

  Clock& clock_;
  ProtocolFileRepository& repository_;
  std::map<std::pair<qint64, QString>, Recent> recent_;  // By session handle and folder.
};

}  // namespace ui
