#include "widgets/controls/flat_scroll_area.h"

#include <QPointer>
#include <algorithm>
#include <array>
#include <deque>
#include <unordered_map>

#include "widgets/kit/form.h"

namespace {

constexpr int kColumns = 10;
constexpr QRect kSpacing(15, 15, 30, 30);
constexpr int kFocusMargin = 50;

struct _CHILDDATA {
  std::string key;
  std::string text;
  QPointer<QWidget> widget;
};

bool SignedBytesLess(const std::string& a, const std::string& b) {
  return std::ranges::lexicographical_compare(a, b, std::less<signed char>());
}

}  // namespace

struct FlatScrollAreaData : OVUIData {
  using OVUIData::OVUIData;

  auto Find(const std::string& key) { return std::ranges::find(items, key, &_CHILDDATA::key); }

  bool PassesFilter(const _CHILDDATA& item) const {
    return filter.empty() || item.text.find_first_of(filter) != std::string::npos;
  }

  std::deque<_CHILDDATA> items;  // In the order shown.
  std::unordered_map<std::string, QPointer<QWidget>> widgets;
  std::string filter;
  FlatScrollArea::Comparator comparator;  // Empty: by text.
};

FlatScrollAreaBase::FlatScrollAreaBase(QWidget* parent) : QWidget(parent) {
  setObjectName("ScrollBase");
}

void FlatScrollAreaBase::paintEvent(QPaintEvent*) { form::PaintStyled(this); }

FlatScrollArea::FlatScrollArea(QWidget* parent)
    : QScrollArea(parent), data_(new FlatScrollAreaData(this)) {
  setWidget(new FlatScrollAreaBase);
  setWidgetResizable(true);
  setFocusPolicy(Qt::NoFocus);
  setSizeAdjustPolicy(AdjustToContents);
}

FlatScrollAreaData& FlatScrollArea::d() const { return RecordOf<FlatScrollAreaData>(data_); }

void FlatScrollArea::Insert(const std::string& key, QWidget* tile, const std::string& text) {
  std::erase_if(d().items, [&](const _CHILDDATA& item) {
    if (item.key == key && item.widget && item.widget != tile) item.widget->deleteLater();
    return item.key == key;
  });
  d().items.push_back({key, text, tile});
  d().widgets[key] = tile;
  tile->setParent(widget());
  tile->show();
  RapidReposition();
}

void FlatScrollArea::Update(const std::string& key, const std::string& text) {
  if (auto item = d().Find(key); item != d().items.end()) item->text = text;
  RapidReposition();
}

void FlatScrollArea::Remove(const std::string& key) {
  if (!d().widgets.erase(key)) return;
  if (auto item = d().Find(key); item != d().items.end()) {
    if (item->widget) item->widget->deleteLater();
    d().items.erase(item);
  }
  RapidReposition();
}

void FlatScrollArea::ChangeID(const std::string& old_key, const std::string& new_key) {
  if (old_key == new_key) return;
  auto known = d().widgets.extract(old_key);
  if (!known) return;
  d().widgets[new_key] = known.mapped();
  if (auto item = d().Find(old_key); item != d().items.end()) item->key = new_key;
  RapidReposition();
}

void FlatScrollArea::Clear() {
  d().items.clear();
  for (const auto& [key, tile] : std::exchange(d().widgets, {})) delete tile;
  RapidReposition();
}

QWidget* FlatScrollArea::GetWidget(const std::string& key) const {
  const auto found = d().widgets.find(key);
  return found == d().widgets.end() ? nullptr : found->second.data();
}

int FlatScrollArea::GetItemCount() const { return static_cast<int>(d().widgets.size()); }

void FlatScrollArea::Sort(Comparator comparator) {
  if (comparator) d().comparator = std::move(comparator);
  const Comparator& by_key = d().comparator;
  std::ranges::stable_sort(d().items, [&](const _CHILDDATA& a, const _CHILDDATA& b) {
    return by_key ? by_key(a.key, b.key) : SignedBytesLess(a.text, b.text);
  });
  RapidReposition();
}

void FlatScrollArea::Filter(const std::string& text) {
  d().filter = text;
  RapidReposition();
}

void FlatScrollArea::Focus(const std::string& key) {
  if (QWidget* tile = key.empty() ? nullptr : GetWidget(key))
    ensureWidgetVisible(tile, kFocusMargin, kFocusMargin);
}

void FlatScrollArea::RapidReposition() {
  widget()->setUpdatesEnabled(false);
  int cell_width = 0;
  for (const _CHILDDATA& item : d().items) {
    if (item.widget) cell_width = std::max(cell_width, item.widget->width());
  }
  const int column_width = cell_width + kSpacing.width();

  std::array<int, kColumns> next_y = {};
  int column = 0;
  QSize extent(0, 0);
  for (const _CHILDDATA& item : d().items) {
    if (!item.widget || !d().PassesFilter(item)) continue;
    const bool fits = (column + 1) * column_width <= width();
    const bool too_narrow = !fits && column == 0;
    if (!fits) column = 0;

    const QRect tile(column * column_width + kSpacing.left(), next_y[column] + kSpacing.top(),
                     cell_width, item.widget->height());
    if (tile != item.widget->geometry()) item.widget->setGeometry(tile);
    extent = extent.expandedTo({tile.right(), tile.bottom()});
    next_y[column] += tile.height() + (too_narrow ? kSpacing.height() : kSpacing.bottom());
    if (!too_narrow) column = (column + 1) % kColumns;
  }
  UpdateSize((extent + QSize(kSpacing.right(), kSpacing.bottom())).expandedTo(size()));
  widget()->setUpdatesEnabled(true);
}

void FlatScrollArea::UpdateSize(QSize size) {
  widget()->setMinimumSize(size);
  widget()->updateGeometry();
}

void FlatScrollArea::Reposition() { RapidReposition(); }

void FlatScrollArea::resizeEvent(QResizeEvent* event) {
  RapidReposition();
  QScrollArea::resizeEvent(event);
}
