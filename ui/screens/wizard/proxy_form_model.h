// The drive's own proxy, for ProxyForm.qml.
#pragma once

#include "ui/state/view.h"
#include "ui/wizard/drive_add_controller.h"

namespace ui {

struct DriveProxyView {
  Q_GADGET
 public:
  TS_FIELD(bool, system)
  TS_FIELD(QString, choice)  // "none", "http" or "socks5".
  TS_FIELD(bool, editable)
  TS_FIELD(QString, host)
  TS_FIELD(QString, port)
  TS_FIELD(QString, user)
  TS_FIELD(QString, password)
};

class ProxyFormModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::DriveProxyView view READ view NOTIFY changed)

 public:
  explicit ProxyFormModel(DriveAddController& run);

  DriveProxyView view() const;

  Q_INVOKABLE void choose(const QString& choice);  // Also "system".
  void accept();  // "None" is chosen now, if the form shows it, though nobody clicked it.
  Q_INVOKABLE void setText(const QString& field, const QString& text);

 signals:
  void changed();

 private:
  DriveAddController& run_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::DriveProxyView)
