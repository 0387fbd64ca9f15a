// Which mounted drives' servers refuse the sign-in, as the service's events tell.
#pragma once

#include <QSet>

#include "ui/ffi/fs_channel.h"

namespace ui {

class RefusedSignIns : public QObject {
  Q_OBJECT

 public:
  explicit RefusedSignIns(const FsChannel& service);

 signals:
  // Once for each mount, however often the service repeats it.
  void refused(const QString& driveName);

 private:
  void onEvent(const FsEvent& event);

  QSet<QString> told_;
};

}  // namespace ui
