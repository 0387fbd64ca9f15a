#pragma once

#include <QUrl>

#include "ui/screens/browse/browse_table_model.h"
#include "ui/screens/browse/browse_views.h"
#include "ui/shell/screen.h"
#include "ui/state/clock.h"
#include "ui/state/list_model.h"

namespace ui {

class BrowseController;

// The browse page, for Shell::pages.
Screen browsePage(BrowseHost& host, Clock& clock, const LocalizationScope& l10n);

// The `vm` of BrowsePage.qml and its parts. Rows are named by their place among the visible ones.
class BrowsePageModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::BrowsePageView view MEMBER view_ NOTIFY viewChanged)
  Q_PROPERTY(ui::DriveCardView drive MEMBER drive_ NOTIFY drivesChanged)
  Q_PROPERTY(bool hasDrives MEMBER has_drives_ NOTIFY drivesChanged)
  Q_PROPERTY(QString launcherQuery READ launcherQuery WRITE setLauncherQuery NOTIFY drivesChanged)
  Q_PROPERTY(QString chipQuery READ chipQuery WRITE setChipQuery NOTIFY drivesChanged)
  Q_PROPERTY(QVariantList recentCards READ recentCards NOTIFY drivesChanged)
  Q_PROPERTY(QVariantList allCards READ allCards NOTIFY drivesChanged)
  Q_PROPERTY(QVariantList chipCards READ chipCards NOTIFY drivesChanged)
  Q_PROPERTY(QVariantList crumbs READ crumbs NOTIFY crumbsChanged)
  Q_PROPERTY(QVariantList menu READ menu NOTIFY menuChanged)
  Q_PROPERTY(QString filterText READ filterText WRITE editFilter NOTIFY filterTextChanged)
  Q_PROPERTY(QObject* rows READ rows CONSTANT)
  Q_PROPERTY(QObject* lockRows READ lockRows CONSTANT)
  Q_PROPERTY(double scrollOffset READ scrollOffset WRITE setScrollOffset)

 public:
  BrowsePageModel(BrowseHost& host, Clock& clock, const LocalizationScope& l10n);
  ~BrowsePageModel() override;

  QString launcherQuery() const;
  void setLauncherQuery(const QString& query);
  QString chipQuery() const { return chip_query_; }
  void setChipQuery(const QString& query);
  QVariantList recentCards() const { return toVariantList(recent_cards_); }
  QVariantList allCards() const { return toVariantList(all_cards_); }
  QVariantList chipCards() const { return toVariantList(chip_cards_); }
  QVariantList crumbs() const { return toVariantList(crumbs_); }
  QVariantList menu() const { return toVariantList(menu_); }
  QString filterText() const { return filter_text_; }
  void editFilter(const QString& text);
  QObject* rows() { return &rows_; }
  QObject* lockRows() { return &lock_rows_; }
  double scrollOffset() const;
  void setScrollOffset(double offset);

  Q_INVOKABLE QString tooltipLabel(const QString& text) const { return browseTooltipLabel(text); }
  Q_INVOKABLE void pick(const QString& driveGuid);
  Q_INVOKABLE void navigateTo(int depth);
  // A command without arguments, by its name; see the table in the source.
  Q_INVOKABLE void run(const QString& command);
  Q_INVOKABLE void sortBy(const QString& field);
  // Whether the table has a use for the key.
  Q_INVOKABLE bool pressKey(int key);

  // Empty beside the rows.
  Q_INVOKABLE QString pathAt(int row) const;
  Q_INVOKABLE bool isFolderAt(int row) const;
  // By path, as a folder's click counts a moment later.
  Q_INVOKABLE void tap(const QString& path, bool shift);
  Q_INVOKABLE void open(int row);
  // Selects the row unless it is selected. Whether there is a menu to show.
  Q_INVOKABLE bool prepareMenu(int row);
  Q_INVOKABLE void menuClosed() { menu_open_ = false; }

  // Gives the number of entries that are dragged: the selection, which the row is part of
  // afterwards.
  Q_INVOKABLE int beginDrag(const QString& path);
  Q_INVOKABLE bool canDropInto(const QString& folder) const;
  Q_INVOKABLE void dropInto(const QString& folder);
  // Files and folders from the desktop.
  Q_INVOKABLE void dropUrls(const QList<QUrl>& urls);

  Q_INVOKABLE void goToLock(const QString& serverPath);
  // One's own at once, another's after a question.
  Q_INVOKABLE void releaseLock(const QString& serverPath);

 signals:
  void viewChanged();
  void drivesChanged();
  void crumbsChanged();
  void menuChanged();
  void filterTextChanged();
  void menuOutdated();

 private:
  void updateView();
  void updateDrives(bool always);
  void updateMenu();
  void updateLockRows();

  BrowseHost& host_;
  BrowseController& controller_;
  Clock& clock_;
  const LocalizationScope& l10n_;
  BrowseTableModel rows_;
  ListModel<LockRowView> lock_rows_;
  BrowsePageView view_;
  DriveCardView drive_;
  bool has_drives_ = false;
  QString chip_query_;
  std::vector<DriveCardView> recent_cards_, all_cards_, chip_cards_;
  std::vector<CrumbView> crumbs_;
  std::vector<MenuEntry> menu_;
  bool menu_open_ = false, menu_on_background_ = false;
  Selection menu_selection_;
  QString filter_text_;
  // The filter that was last seen in the state, and in which folder.
  std::pair<QString, QString> seen_filter_;
  Timer filter_pause_;
  FileEntries dragged_;
};

}  // namespace ui
