// Release notes, taken out of the accounts server's history pages.
#pragma once

#include <QStringList>
#include <optional>
#include <vector>

namespace ui {

enum class ReleaseNoteKind { added, improved, fixed, etc };

struct ReleaseNote {
  // The build as it is shown: a beta's has lost the ", BETA" at its end.
  QString buildText() const;
  QString toString() const;
  bool operator==(const ReleaseNote&) const = default;

  QString version;  // Never empty.
  QString build;
  bool beta = false;
  QString releasedAt;
  std::optional<QString> summary;
  std::vector<std::pair<ReleaseNoteKind, QStringList>> sections;  // None is empty.
};

using ReleaseNotes = std::vector<ReleaseNote>;

// In the page's order. Any thread.
ReleaseNotes parseReleaseNotes(const QString& html);

}  // namespace ui
