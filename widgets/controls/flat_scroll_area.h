#pragma once

#include <QScrollArea>
#include <functional>
#include <string>

#include "widgets/ovui_data.h"

struct FlatScrollAreaData;

// The content widget of the area below, for the style sheets to paint.
class TS_VISIBLE FlatScrollAreaBase : public QWidget {
  Q_OBJECT

 public:
  explicit FlatScrollAreaBase(QWidget* parent = nullptr);

 protected:
  void paintEvent(QPaintEvent* event) override;
};

// Shows widgets as tiles in up to ten columns of equal width. Each is known by a key and has a text
// to be sorted and filtered by. The area owns the widgets. GUI thread only.
class TS_VISIBLE FlatScrollArea : public QScrollArea {
  Q_OBJECT

 public:
  // Whether the first key comes before the second. It may look at the area, but not change it.
  using Comparator = std::function<bool(const std::string&, const std::string&)>;

  explicit FlatScrollArea(QWidget* parent = nullptr);

  // Appends the item; another widget of that key is deleted later.
  void Insert(const std::string& key, QWidget* widget, const std::string& text);
  void Update(const std::string& key, const std::string& text);
  void Remove(const std::string& key);
  void ChangeID(const std::string& old_key, const std::string& new_key);
  void Clear();  // Deletes the widgets at once.

  QWidget* GetWidget(const std::string& key) const;
  int GetItemCount() const;

  // Sorts once. Without a comparator the last one serves; at first that compares the texts.
  void Sort(Comparator comparator = {});
  // Only items whose text has one of these bytes are laid out; the others stay where they are.
  void Filter(const std::string& text);
  void Focus(const std::string& key);  // Scrolls to the item.

  void RapidReposition();
  void UpdateSize(QSize size);  // Of the content.

 protected slots:
  void Reposition();

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  FlatScrollAreaData& d() const;

  OVUIData* const data_;
};
