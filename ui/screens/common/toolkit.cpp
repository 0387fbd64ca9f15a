#include "ui/screens/common/toolkit.h"

namespace ui {

QString labelWithTooltip(const QString& label, const QString& tooltip) {
  if (label.contains(tooltip)) return label;
  if (label.isEmpty() || tooltip.startsWith(label + '\n')) return tooltip;
  return label + '\n' + tooltip;
}

QString Toolkit::labelWithTooltip(const QString& label, const QString& tooltip) const {
  return ui::labelWithTooltip(label, tooltip);
}

}  // namespace ui
