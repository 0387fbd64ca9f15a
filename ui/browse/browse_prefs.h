// What the browser remembers between starts.
#pragma once

#include <QString>
#include <vector>

#include "ui/state/state_holder.h"

namespace ui {

class Clock;

struct BrowseRecentEntry {
  QString guid;
  QString lastPath;
  qint64 ts = 0;  // Milliseconds since 1970.

  bool operator==(const BrowseRecentEntry&) const = default;
};

// The last four drives that were browsed, newest first, each with its last folder.
class BrowseRecentDrives : public StateHolder<std::vector<BrowseRecentEntry>> {
 public:
  explicit BrowseRecentDrives(const Clock& clock);

  void record(const QString& guid, const QString& lastPath);
  QString lastPathOf(const QString& guid) const;  // "" for an unknown drive.
  void clearLastPath(const QString& guid);
  void forget(const QString& guid);
  void clear() { store({}); }

 private:
  void store(std::vector<BrowseRecentEntry> entries);

  const Clock& clock_;
};

// Empty without a home folder.
QString defaultBrowseDownloadDir();

class BrowseDownloadDirController : public StateHolder<QString> {
 public:
  BrowseDownloadDirController();

  void set(const QString& path);  // An empty one is ignored.
  void reset();
};

// Whether a drive opens at its last folder.
class BrowseResumeLastPathController : public StateHolder<bool> {
 public:
  BrowseResumeLastPathController();

  void set(bool resume);
};

}  // namespace ui
