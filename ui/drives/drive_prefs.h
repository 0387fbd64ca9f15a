// What the drives page remembers across restarts.
#pragma once

#include <QStringList>

#include "ui/drives/drive.h"
#include "ui/state/state_holder.h"

namespace ui {

// The guid, or "#" and the id for a drive without one.
QString driveRecentKey(const Drive& drive);

// The keys of the five drives that were mounted last, newest first.
class RecentDrives : public StateHolder<QStringList> {
 public:
  RecentDrives();

  void record(const Drive& drive);
  void forget(const QString& key);
  void replaceKey(const QString& old_key, const QString& new_key);

 private:
  void store(QStringList keys, const char* warning);
};

// "Don't ask again" of the unmount question. Nothing undoes it.
class SkipUnmountConfirm : public StateHolder<bool> {
 public:
  SkipUnmountConfirm();

  void set();
};

}  // namespace ui
