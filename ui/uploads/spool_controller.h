// The upload spool as the uploads page shows it. It is read only when somebody asks, and is empty
// unless FSKit serves the drives.
#pragma once

#include <QHash>

#include "ui/state/state_holder.h"
#include "ui/uploads/spool_cli.h"

namespace ui {

struct SpoolNotice {
  enum class Kind { listFailed, actionFailed, extracted, requeued };

  bool operator==(const SpoolNotice&) const = default;

  Kind kind;
  QString text;  // By kind: the reason, the reason, the copy's path, the entry's name.
  SpoolAction action = SpoolAction::extract;  // The one that has failed.
};

struct SpoolState {
  bool operator==(const SpoolState&) const = default;

  std::vector<SpoolEntry> entries;
  QHash<QString, SpoolAction> busy;  // By row id.
  std::optional<SpoolNotice> notice;
};

class SpoolController : public StateHolder<SpoolState> {
 public:
  // `uses_fskit` throws nothing.
  SpoolController(SpoolCli cli, std::function<Task<bool>()> uses_fskit)
      : cli_(std::move(cli)), uses_fskit_(std::move(uses_fskit)) {}

  // Ends after a reading that began after the call.
  Task<> refresh(bool clearNotice = false);

  // They end when the list has been read again, and do nothing for an entry that is busy.
  Task<> extract(SpoolEntry entry, QString folder) {
    return act(SpoolAction::extract, entry, folder);
  }
  Task<> requeue(SpoolEntry entry) { return act(SpoolAction::requeue, entry, QString()); }
  Task<> remove(SpoolEntry entry) { return act(SpoolAction::remove, entry, QString()); }

 private:
  Task<> readUntilSettled();
  Task<> readOnce();
  Task<> act(SpoolAction action, SpoolEntry entry, QString folder);

  const SpoolCli cli_;
  const std::function<Task<bool>()> uses_fskit_;
  bool fskit_confirmed_ = false;
  bool read_again_ = false;
  std::optional<Completer<>> reading_;
};

}  // namespace ui
