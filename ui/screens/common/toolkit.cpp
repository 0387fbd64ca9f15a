#include "ui/screens/common/toolkit.h"

#include <QCoreApplication>
#include <QVariant>

#include "ui/l10n/localization_scope.h"

namespace ui {

QString labelWithTooltip(const QString& label, const QString& tooltip) {
  if (label.contains(tooltip)) return label;
  if (label.isEmpty() || tooltip.startsWith(label + '\n')) return tooltip;
  return label + '\n' + tooltip;
}

Toolkit::Toolkit(const LocalizationScope& l10n, QObject* parent) : QObject(parent) {
  connect(&l10n, &LocalizationScope::changed, this, &Toolkit::textsChanged);
}

QVariantMap Toolkit::texts() const {
  QVariantMap texts;
  for (const char* word : {"Back", "Menu", "Cut", "Copy", "Paste"}) {
    texts[QString(word).toLower()] = QCoreApplication::translate("QShortcut", word);
  }
  return texts;
}

QString Toolkit::labelWithTooltip(const QString& label, const QString& tooltip) const {
  return ui::labelWithTooltip(label, tooltip);
}

}  // namespace ui
