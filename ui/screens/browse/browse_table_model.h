#pragma once

#include <QAbstractListModel>

#include "ui/browse/browser_state.h"
#include "ui/state/view.h"

namespace ui {

class Browser;
class LocalizationScope;

struct BrowseRowView {
  Q_GADGET
 public:
  TS_FIELD(QString, path)
  TS_FIELD(QString, name)
  TS_FIELD(bool, isDir)
  TS_FIELD(bool, selected)
  TS_FIELD(QString, size)
  TS_FIELD(QString, modified)
  TS_FIELD(QString, icon)
  TS_FIELD(QString, tone)      // Empty for the plain look.
  TS_FIELD(QString, lockIcon)  // Empty without a lock.
  TS_FIELD(QString, lockTone)
  TS_FIELD(QString, lockTooltip)
};

// The visible entries, as `row`. A folder may have 100,000, so unlike a ListModel this makes a row
// only when the view asks for it, and tells every change as one of all rows.
class BrowseTableModel : public QAbstractListModel {
 public:
  BrowseTableModel(const Browser& browser, const LocalizationScope& l10n, QObject* parent)
      : QAbstractListModel(parent), browser_(browser), l10n_(l10n) {}

  // After any change of the browser, its locks or the language.
  void update();
  const FileEntries& entries() const { return visible_; }
  FileEntryRef at(int index) const { return visible_.value(index); }

  int rowCount(const QModelIndex& parent = {}) const override {
    return parent.isValid() ? 0 : count_;
  }
  QVariant data(const QModelIndex& index, int role) const override;
  QHash<int, QByteArray> roleNames() const override { return {{Qt::UserRole, "row"}}; }

 private:
  const Browser& browser_;
  const LocalizationScope& l10n_;
  // What `visible_` was made of.
  FileEntries listed_;
  QString filter_;
  FileEntries visible_;
  int count_ = 0;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::BrowseRowView)
