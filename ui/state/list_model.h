// A list for QML that is given its whole new content and tells the view only the differences, so
// that the rows keep their items, and with them focus, open menus and the scroll position.
#pragma once

#include <QAbstractListModel>
#include <optional>
#include <utility>
#include <vector>

namespace ui {

// What ListModel does without knowing its rows.
class KeyedListModel : public QAbstractListModel {
  Q_OBJECT
  Q_PROPERTY(int count READ count NOTIFY countChanged)

 public:
  using QAbstractListModel::QAbstractListModel;

  int count() const { return static_cast<int>(entries_.size()); }
  Q_INVOKABLE int indexOf(const QString& key) const;  // -1 when there is no such row.
  // For rowsAboutToChange: the key of a row there by which a reader finds his place again, as it
  // stays. A heading, if there is one; empty without any.
  Q_INVOKABLE QString landmarkAmong(int first, int last) const;

  int rowCount(const QModelIndex& parent = QModelIndex()) const override;
  QVariant data(const QModelIndex& index, int role) const override;
  QHash<int, QByteArray> roleNames() const override;

 signals:
  void countChanged();
  // Around all steps of a change that lets rows come, go or move.
  void rowsAboutToChange();
  void rowsHaveChanged();

 protected:
  // Rows are named by their place in the old content or, when `fresh`, in the new one.
  struct Entry {
    QString key;
    int place;
    bool fresh;
  };

  // Afterwards every entry is a place in the new content, and is no longer `fresh`: the subclass
  // makes that content the old one in adopt().
  void apply(const std::vector<QString>& keys);

  virtual QVariant rowAt(const Entry& entry) const = 0;
  virtual bool isHeading(const Entry& entry) const = 0;
  virtual bool differs(int old_place, int new_place) const = 0;
  virtual void adopt() = 0;

 private:
  void removeMissing(std::vector<int>& targets);
  void reorder(std::vector<int>& targets, std::vector<int> movers);
  void insertNew(const std::vector<QString>& keys, const std::vector<int>& targets);

  std::vector<Entry> entries_;
  std::vector<bool> staying_;  // Of the rows before the change.
};

// `Row` is a view (view.h) with a QString `key` that names it for its whole life. A delegate reads
// it as `row`: `required property var row`. With `bool isHeading() const` the rows pass from one
// section to another while the headings stay, and with them who reads there.
template <class Row>
class ListModel : public KeyedListModel {
 public:
  using KeyedListModel::KeyedListModel;

  const std::vector<Row>& rows() const { return rows_; }

  void setRows(std::vector<Row> rows) {
    // A view that reacts to one step may ask for new content at once; that comes next.
    waiting_ = std::move(rows);
    if (applying_) return;
    applying_ = true;
    while (waiting_) {
      next_ = *std::exchange(waiting_, std::nullopt);
      std::vector<QString> keys;
      keys.reserve(next_.size());
      for (const Row& row : next_) keys.push_back(row.key);
      apply(keys);
    }
    applying_ = false;
  }

 private:
  QVariant rowAt(const Entry& entry) const override {
    return QVariant::fromValue((entry.fresh ? next_ : rows_)[entry.place]);
  }
  bool isHeading(const Entry& entry) const override {
    if constexpr (requires(const Row& row) { row.isHeading(); })
      return (entry.fresh ? next_ : rows_)[entry.place].isHeading();
    return false;
  }
  bool differs(int old_place, int new_place) const override {
    return !(rows_[old_place] == next_[new_place]);
  }
  void adopt() override { rows_ = std::exchange(next_, {}); }

  std::vector<Row> rows_, next_;
  std::optional<std::vector<Row>> waiting_;
  bool applying_ = false;
};

}  // namespace ui
