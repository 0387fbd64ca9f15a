#include "ui/state/list_model.h"

#include <algorithm>
#include <climits>
#include <functional>

namespace ui {
namespace {

constexpr int kRowRole = Qt::UserRole;
constexpr int kGone = -1;

// Each step costs a pass over the list. Beyond this many (a new sorting, a filter) little is left
// of the old picture, and one step that replaces all rows is quicker.
constexpr int kMostSteps = 256;

// Of each row that is not gone: whether no heading has to pass it, or it another one.
std::vector<bool> findUnpassed(const std::vector<int>& targets, const std::vector<bool>& headings) {
  std::vector<bool> unpassed(targets.size());
  const int size = static_cast<int>(targets.size());
  for (int i = 0, above = -1; i < size; ++i) {
    if (targets[i] == kGone || targets[i] < above) continue;
    unpassed[i] = true;
    if (headings[targets[i]]) above = targets[i];
  }
  for (int i = size - 1, below = INT_MAX; i >= 0; --i) {
    if (targets[i] > below) unpassed[i] = false;
    if (unpassed[i] && headings[targets[i]]) below = targets[i];
  }
  return unpassed;
}

// Marks a longest rising subsequence with all headings: the rows that can stay where they are.
std::vector<bool> findStaying(const std::vector<int>& targets, const std::vector<bool>& headings) {
  const std::vector<bool> unpassed = findUnpassed(targets, headings);
  std::vector<int> ends;  // Of the best subsequence of each length.
  std::vector<int> before(targets.size(), -1);
  for (int i = 0; i < std::ssize(targets); ++i) {
    if (!unpassed[i]) continue;
    const auto end =
        std::ranges::lower_bound(ends, targets[i], {}, [&](int k) { return targets[k]; });
    if (end != ends.begin()) before[i] = *(end - 1);
    if (end == ends.end()) {
      ends.push_back(i);
    } else {
      *end = i;
    }
  }
  std::vector<bool> staying(targets.size());
  for (int i = ends.empty() ? -1 : ends.back(); i >= 0; i = before[i]) staying[i] = true;
  return staying;
}

// About how many removals, moves and insertions lead to `size` rows.
int countSteps(const std::vector<int>& targets, const std::vector<bool>& staying, int size) {
  int steps = 0;
  std::vector<bool> known(size);
  for (size_t i = 0; i < targets.size(); ++i) {
    const bool is_gone = targets[i] == kGone;
    steps += is_gone ? i == 0 || targets[i - 1] != kGone : !staying[i];
    if (!is_gone) known[targets[i]] = true;
  }
  for (int i = 0; i < size; ++i) steps += !known[i] && (i == 0 || known[i - 1]);
  return steps;
}

}  // namespace

int KeyedListModel::indexOf(const QString& key) const {
  const auto found = std::ranges::find(entries_, key, &Entry::key);
  return found == entries_.end() ? -1 : static_cast<int>(found - entries_.begin());
}

int KeyedListModel::rowCount(const QModelIndex& parent) const {
  return parent.isValid() ? 0 : count();
}

QVariant KeyedListModel::data(const QModelIndex& index, int role) const {
  if (role != kRowRole || index.row() < 0 || index.row() >= count()) return {};
  return rowAt(entries_[index.row()]);
}

QHash<int, QByteArray> KeyedListModel::roleNames() const { return {{kRowRole, "row"}}; }

void KeyedListModel::apply(const std::vector<QString>& keys) {
  const int old_count = count();
  const int size = static_cast<int>(keys.size());
  QHash<QString, int> places;
  places.reserve(size);
  for (int i = size - 1; i >= 0; --i) places.insert(keys[i], i);

  // Where each present row belongs. Of rows that share a key, only the first is recognised.
  std::vector<int> targets;
  targets.reserve(entries_.size());
  for (const Entry& entry : entries_) {
    const auto place = places.find(entry.key);
    targets.push_back(place == places.end() ? kGone : std::exchange(*place, kGone));
  }
  std::vector<bool> headings(size);
  for (int i = 0; i < size; ++i) headings[i] = isHeading({keys[i], i, true});
  staying_ = findStaying(targets, headings);
  const int steps = countSteps(targets, staying_, size);
  if (steps > 0) emit rowsAboutToChange();
  std::vector<int> movers;
  for (size_t i = 0; i < targets.size(); ++i) {
    if (targets[i] != kGone && !staying_[i]) movers.push_back(targets[i]);
  }
  if (steps > kMostSteps) {
    std::ranges::fill(targets, kGone);
    movers.clear();
  }

  removeMissing(targets);
  reorder(targets, std::move(movers));
  insertNew(keys, targets);

  std::vector<bool> changed(size);
  for (int i = 0; i < size; ++i) {
    changed[i] = !entries_[i].fresh && differs(entries_[i].place, i);
    entries_[i].place = i;
    entries_[i].fresh = false;
  }
  adopt();
  for (int first = 0; first < size; ++first) {
    if (!changed[first]) continue;
    int last = first;
    while (last + 1 < size && changed[last + 1]) ++last;
    emit dataChanged(index(first), index(last));
    first = last;
  }
  if (size != old_count) emit countChanged();
  if (steps > 0) emit rowsHaveChanged();
}

QString KeyedListModel::landmarkAmong(int first, int last) const {
  const int end = std::min(last + 1, static_cast<int>(staying_.size()));
  int found = -1;
  for (int i = std::max(first, 0); i < end; ++i) {
    if (!staying_[i]) continue;
    if (isHeading(entries_[i])) return entries_[i].key;
    if (found < 0) found = i;
  }
  return found < 0 ? QString() : entries_[found].key;
}

void KeyedListModel::removeMissing(std::vector<int>& targets) {
  for (int last = count() - 1; last >= 0; --last) {
    if (targets[last] != kGone) continue;
    int first = last;
    while (first > 0 && targets[first - 1] == kGone) --first;
    beginRemoveRows({}, first, last);
    entries_.erase(entries_.begin() + first, entries_.begin() + last + 1);
    endRemoveRows();
    last = first;
  }
  std::erase(targets, kGone);
}

void KeyedListModel::reorder(std::vector<int>& targets, std::vector<int> movers) {
  if (movers.empty()) return;
  std::ranges::sort(movers);
  std::vector<int> order = targets;
  std::ranges::sort(order);
  const auto position = [&](int target) {
    return static_cast<int>(std::ranges::find(targets, target) - targets.begin());
  };

  // Each goes behind the row that precedes it in the end, which is in its place by then.
  for (const int mover : movers) {
    const auto own = std::ranges::lower_bound(order, mover);
    const int from = position(mover);
    const int before = own == order.begin() ? 0 : position(*(own - 1)) + 1;
    if (before == from) continue;
    const auto move = [&](auto& list) {
      const auto at = list.begin();
      if (from < before) {
        std::rotate(at + from, at + from + 1, at + before);
      } else {
        std::rotate(at + before, at + from, at + from + 1);
      }
    };
    beginMoveRows({}, from, from, {}, before);
    move(entries_);
    move(targets);
    endMoveRows();
  }
}

void KeyedListModel::insertNew(const std::vector<QString>& keys, const std::vector<int>& targets) {
  int first = 0;
  for (size_t i = 0; i <= targets.size(); ++i) {
    const int end = i < targets.size() ? targets[i] : static_cast<int>(keys.size());
    if (first < end) {
      std::vector<Entry> added;
      added.reserve(end - first);
      for (int place = first; place < end; ++place) added.push_back({keys[place], place, true});
      beginInsertRows({}, first, end - 1);
      entries_.insert(entries_.begin() + first, added.begin(), added.end());
      endInsertRows();
    }
    first = end + 1;
  }
}

}  // namespace ui
