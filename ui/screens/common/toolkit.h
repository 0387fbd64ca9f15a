// What the shared controls need beside colours and texts: `toolkit` in every QML file.
#pragma once

#include <QObject>

namespace ui {

// What a screen reader says for a control: its label and its tooltip, but nothing twice.
QString labelWithTooltip(const QString& label, const QString& tooltip);

class Toolkit : public QObject {
  Q_OBJECT

 public:
  using QObject::QObject;

  Q_INVOKABLE QString labelWithTooltip(const QString& label, const QString& tooltip) const;
};

}  // namespace ui
