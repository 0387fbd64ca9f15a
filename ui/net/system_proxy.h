#pragma once

#include <QStringList>
#include <optional>

#include "ui/state/task.h"

namespace ui {

struct SystemProxy {
  bool operator==(const SystemProxy&) const = default;

  std::optional<QString> http, https;  // Each as hostPort() writes it.
  QStringList bypass;
};

// Nothing when the system names no proxy; always so where there is no `scutil`. Throws when that
// tool can't be started.
Task<std::optional<SystemProxy>> readSystemProxy();

// From the output of `scutil --proxy`. Never one without either proxy.
std::optional<SystemProxy> parseScutilProxy(const QString& text);

}  // namespace ui
