// What the shared controls need beside colours and texts: `toolkit` in every QML file.
#pragma once

#include <QObject>

namespace ui {

class LocalizationScope;

// What a screen reader says for a control: its label and its tooltip, but nothing twice.
QString labelWithTooltip(const QString& label, const QString& tooltip);

class Toolkit : public QObject {
  Q_OBJECT
  // Qt's own words for standard controls: back, menu, cut, copy and paste.
  Q_PROPERTY(QVariantMap texts READ texts NOTIFY textsChanged)

 public:
  Toolkit(const LocalizationScope& l10n, QObject* parent);

  QVariantMap texts() const;
  Q_INVOKABLE QString labelWithTooltip(const QString& label, const QString& tooltip) const;

 signals:
  void textsChanged();
};

}  // namespace ui
