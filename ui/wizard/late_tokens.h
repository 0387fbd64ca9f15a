// An edit tests its stored sign-in by itself, and the user may save or leave before the answer, or
// while a folder is being listed. If that renews the tokens, the stored ones are spent, so the new
// ones are stored all the same.
#pragma once

#include <QPointer>
#include <optional>

#include "common/json_object.h"
#include "ui/state/clock.h"

namespace ui {

class Drives;
struct FsEvent;

struct LateTokens {
  QPointer<Drives> drives;
  QString type;          // Of the storage.
  JsonObject spent;      // The connect information that was used.
  Completer<> runEnded;  // Before that, the run may still write the record.
};

// Those that the service tells of the connection `pid`, and that are not in `used`.
JsonObject newTokensIn(const FsEvent& event, const QString& pid, const JsonObject& used);

// Puts the tokens among the members of `renewed` into the record of the drive that still has the
// spent ones. A failure is only logged.
Task<> keepLateTokens(LateTokens late, JsonObject renewed);

// The same for all that a connection gets within `limit` after its end, from a call that still
// runs.
void keepTokensOfLeftCalls(const LateTokens& late, const QString& pid, Duration limit);

}  // namespace ui
