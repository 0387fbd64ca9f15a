// A line of a TsMenuAnchor's menu, and a choice of a TsDropdown.
#pragma once

#include "ui/state/view.h"

namespace ui {

struct MenuEntry {
  Q_GADGET
 public:
  TS_FIELD(QString, key)
  TS_FIELD(QString, label)
  TS_FIELD(QVariant, value)  // For whoever handles the choice.
  TS_FIELD(QString, icon)
  TS_FIELD(bool, danger)
  TS_FIELD(bool, disabled)
  TS_FIELD(QString, tooltip)
  TS_FIELD(bool, startsGroup)  // A separator stands above it, unless it is the first.
  bool operator==(const MenuEntry&) const = default;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::MenuEntry)
