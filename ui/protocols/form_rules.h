// How the controls of a form depend on each other. A form says it in a script, which is never run:
// the few shapes of handler that the connectors use are recognised, and any other is skipped.
#pragma once

#include <vector>

#include "ui/protocols/form_values.h"

namespace ui {

struct FormRule {
  enum Kind {
    SyncUrlParts,  // An address and its "secure" box follow each other.
    SetChecked,    // While the source is not checked, the target is `value`.
    SetEnabled,    // The target is enabled while the source is checked.
  };

  QString toString() const;
  bool operator==(const FormRule&) const = default;

  Kind kind;
  QString source;
  QString target;
  bool value = false;
};
using FormRules = std::vector<FormRule>;

// In the order found, without repeats.
FormRules parseFormRules(const QString& script);

// The values after the rules that a change of `changedKey` sets off.
FormValues applyRules(const FormRules& rules, FormValues values, const QString& changedKey);

// For each control that a box enables, the key of that box.
std::map<QString, QString> enabledSources(const FormRules& rules);

}  // namespace ui
