// The view model of the main window and its rail.
#pragma once

#include <QUrl>

#include "ui/shell/screen.h"
#include "ui/state/list_model.h"
#include "ui/state/view.h"

namespace ui {

class LocalizationScope;
struct Flavor;
struct Shell;

struct RailItem {
  Q_GADGET
 public:
  TS_FIELD(QString, key)
  TS_FIELD(int, destination)
  TS_FIELD(QString, icon)
  TS_FIELD(QString, label)
  TS_FIELD(QString, badge)
  TS_FIELD(bool, selected)
  TS_FIELD(bool, separated)
  bool operator==(const RailItem&) const = default;
};

struct NoticeView {
  Q_GADGET
 public:
  TS_FIELD(bool, shown)
  TS_FIELD(QString, key)
  TS_FIELD(QString, text)
  TS_FIELD(QString, icon)
  TS_FIELD(QString, tone)
  TS_FIELD(QString, actionLabel)
  TS_FIELD(QString, actionKey)
  TS_FIELD(bool, closable)
};

struct DialogRow {
  Q_GADGET
 public:
  TS_FIELD(QString, key)
  TS_FIELD(ui::Screen, screen)
  bool operator==(const DialogRow& other) const { return key == other.key; }
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::RailItem)
Q_DECLARE_METATYPE(ui::NoticeView)
Q_DECLARE_METATYPE(ui::DialogRow)

namespace ui {

class ShellModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(QString productName MEMBER product_name_ CONSTANT)
  Q_PROPERTY(QUrl logo MEMBER logo_ CONSTANT)
  Q_PROPERTY(ui::Screen rootScreen READ rootScreen NOTIFY screenChanged)
  Q_PROPERTY(ui::Screen page READ page NOTIFY screenChanged)
  Q_PROPERTY(ui::Screen accountTile READ accountTile CONSTANT)
  Q_PROPERTY(int hostCount READ hostCount CONSTANT)
  Q_PROPERTY(QObject* railItems READ railItems CONSTANT)
  Q_PROPERTY(QObject* dialogs READ dialogs CONSTANT)
  Q_PROPERTY(ui::NoticeView notice READ notice NOTIFY noticeChanged)
  Q_PROPERTY(QVariant pill READ pill NOTIFY pillChanged)  // Its label, while it is shown.

 public:
  ShellModel(Shell& shell, const Flavor& flavor, const LocalizationScope& l10n);

  Screen rootScreen() const;
  Screen page() const;
  Screen accountTile() const;
  int hostCount() const;
  QObject* railItems() { return &rail_; }
  QObject* dialogs() { return &dialogs_; }
  NoticeView notice() const;
  QVariant pill() const;

  Q_INVOKABLE ui::Screen host(int index) const;
  Q_INVOKABLE void go(int destination);
  Q_INVOKABLE void runNoticeAction();
  Q_INVOKABLE void closeNotice();
  Q_INVOKABLE void pressPill();

 signals:
  void screenChanged();
  void noticeChanged();
  void pillChanged();

 private:
  void updateRail();
  void updateDialogs();

  Shell& shell_;
  const LocalizationScope& l10n_;
  const QString product_name_;
  const QUrl logo_;
  const Screen app_shell_;
  ListModel<RailItem> rail_;
  ListModel<DialogRow> dialogs_;
};

}  // namespace ui
