#pragma once

#include <QObject>
#include <map>

#include "ui/browse/drive_directory.h"
#include "ui/state/clock.h"
#include "ui/state/turn_queue.h"

namespace ui {

// Stores what connectors change in their configuration, such as tokens, in their drives' records.
// A mount of the same drive may have stored newer values since the session began, so only what this
// session changed is written, over the record as it is by then. Failures are logged.
class CredentialWriteBack : public QObject {
 public:
  static constexpr Duration kDelay = std::chrono::seconds(2);

  CredentialWriteBack(Clock& clock, const DriveDirectory& drives)
      : clock_(clock), drives_(drives) {}

  // A burst is saved once, kDelay after its end. Both are whole configurations.
  void queue(const QString& driveGuid, const JsonObject& before, const JsonObject& now);
  // Saves at once what a new sign-in gave. False when that failed.
  Task<bool> saveSignIn(QString driveGuid, JsonObject connectInfo);
  // Saves what is pending now, and waits for every save under way.
  Task<> flush();
  void drop() { pending_.clear(); }

 private:
  struct Pending {
    JsonObject changes;
    Timer timer;
  };
  // Changes the record and tells whether it did.
  using Edit = std::function<bool(JsonObject& info)>;

  Task<> persist(QString driveGuid);
  Task<> editRecord(QString driveGuid, Edit edit);

  Clock& clock_;
  const DriveDirectory& drives_;
  std::map<QString, Pending> pending_;
  TurnQueue saves_;  // Each reads and then writes a whole record.
};

}  // namespace ui
