#pragma once

#include "ui/drives/drives_visit.h"
#include "ui/screens/drives/drive_rows.h"
#include "ui/shell/screen.h"
#include "ui/state/list_model.h"

namespace ui {

struct DrivesPageView {
  Q_GADGET
 public:
  TS_FIELD(QString, body)  // "loading", "error", "empty", "noMatch" or "list".
  TS_FIELD(QString, subtitle)
  TS_FIELD(QString, query)
  TS_FIELD(bool, refreshing)
  TS_FIELD(bool, refreshFailed)
  TS_FIELD(bool, settling)
  bool operator==(const DrivesPageView&) const = default;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::DrivesPageView)

namespace ui {

Screen drivesScreen(Drives& drives);

class DrivesPageModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::DrivesPageView view READ view NOTIFY changed)
  Q_PROPERTY(QObject* rows READ rows CONSTANT)

 public:
  explicit DrivesPageModel(Drives& drives);

  const DrivesPageView& view() const { return view_; }
  QObject* rows() { return &rows_; }

  Q_INVOKABLE void refresh();
  Q_INVOKABLE void search(const QString& query);
  Q_INVOKABLE void addDrive();
  Q_INVOKABLE void press(const QString& id, int action);
  Q_INVOKABLE void choose(const QString& id, int menu_action);
  Q_INVOKABLE void mountUnderOtherName(const QString& id);
  Q_INVOKABLE void openExtensionSettings();
  Q_INVOKABLE void restartServices(const QString& id);

 signals:
  void changed();
  void mountStarted(const QString& key);  // Of the drive's row.
  void mountFailed(const QString& key);

 private:
  void update();
  DriveFacts factsOf(const Drive& drive) const;

  Drives& drives_;
  DrivesVisit visit_;
  DrivesPageView view_;
  ListModel<DriveRowView> rows_;
};

}  // namespace ui
