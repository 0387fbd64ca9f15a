// An edit tests its stored sign-in by itself, and the user may save or leave before the answer. If
// that renews the tokens, the stored ones are spent, so the new ones are stored all the same.
#pragma once

#include <QPointer>
#include <optional>

#include "common/json_object.h"
#include "ui/drives/drive.h"
#include "ui/state/completer.h"

namespace ui {

class Drives;

struct LateTokens {
  QPointer<Drives> drives;
  std::optional<Drive> drive;  // Nothing while one is being added.
  JsonObject spent;            // The connect information that was used.
  Completer<> runEnded;        // Before that, the run may still write the record.
};

// Puts the tokens among the members of `renewed` into the drive's record, unless that has got
// others meanwhile. A failure is only logged.
Task<> keepLateTokens(LateTokens late, JsonObject renewed);

}  // namespace ui
