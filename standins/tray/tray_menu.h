#pragma once

#include <QMenu>
#include <optional>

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

  // Without a status, the last one holds. An open menu stays as it is until the next update.
  void Update(const std::optional<Status>& status);
  void Retranslate();

 signals:
  // The message for the interface.
  void chosen(const JsonObject& message);

 private:
  void Rebuild();
  void Add(const QString& text, bool enabled, const JsonObject& message);

  Status status_;
  bool outdated_ = false;
};

}  // namespace tray
