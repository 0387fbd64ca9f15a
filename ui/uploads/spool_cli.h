// Runs the tool ts3cmd, which alone touches the upload spool. Nothing here throws.
#pragma once

#include <QStringList>

#include "ui/state/clock.h"
#include "ui/uploads/spool_entry.h"

namespace ui {

// Empty for a program that doesn't lie in a bundle's MacOS folder.
QString bundledTs3cmdPath(const QString& executable);

enum class SpoolAction { extract, requeue, remove };

struct SpoolListResult {
  enum class Kind { listed, failed, unavailable };

  Kind kind = Kind::unavailable;
  std::vector<SpoolEntry> entries;
  QString reason;
};

struct SpoolActionResult {
  bool ok = false;
  QString
      text;  // The reason of a failure; else the path of an extracted copy, when the tool told it.
};

// It must outlive its calls. A tool that is too late is left to run on.
class SpoolCli {
 public:
  SpoolCli(Clock& clock, QString path) : clock_(clock), path_(std::move(path)) {}

  bool available() const;
  Task<SpoolListResult> list() const;
  // Only `extract` takes a folder, and as long as it needs.
  Task<SpoolActionResult> act(SpoolAction action, QString uuid, QString folder) const;

 private:
  Clock& clock_;
  const QString path_;
};

}  // namespace ui
