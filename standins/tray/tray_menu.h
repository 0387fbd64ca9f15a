#pragma once

#include <QMenu>

#include "ui/helper/helper_wire.h"

namespace tray {

// What the interface has told about itself; as it stands here, while there is none.
struct Status {
  static Status FromReply(const JsonObject& reply);
  bool operator==(const Status&) const = default;

  bool is_init = false;
  ui::UserStatus user_status = ui::UserStatus::signedOut;
  QStringList titles;  // Of the recently browsed drives.
};

class TrayMenu : public QMenu {
  Q_OBJECT

 public:
  TrayMenu();

  void SetStatus(const Status& status);
  void Rebuild();  // After a change of language.

 signals:
  // The message for the interface.
  void chosen(const JsonObject& message);

 private:
  void Add(const QString& text, bool enabled, const JsonObject& message);

  Status status_;
};

}  // namespace tray
