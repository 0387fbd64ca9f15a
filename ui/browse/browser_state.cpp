#include "ui/browse/browser_state.h"

#include <algorithm>

namespace ui {
namespace {

struct DisplayOrder {
  BrowserSortField field;
  bool descending;

  bool operator()(const FileEntryRef& a, const FileEntryRef& b) const {
    if (a->isDir != b->isDir) return a->isDir;
    if (field == BrowserSortField::name) {
      return descending ? b->lowerName < a->lowerName : a->lowerName < b->lowerName;
    }
    const qint64 first = keyOf(*a), second = keyOf(*b);
    return first == second ? a->lowerName < b->lowerName : (first < second) != descending;
  }

  qint64 keyOf(const FileEntry& entry) const {
    return field == BrowserSortField::size ? entry.sizeBytes : entry.modifiedAt.toMSecsSinceEpoch();
  }
};

template <class Keep>
FileEntries those(const FileEntries& entries, Keep keep) {
  FileEntries kept;
  for (const FileEntryRef& entry : entries) {
    if (keep(*entry)) kept.append(entry);
  }
  return kept;
}

}  // namespace

void Selection::add(const QString& path) {
  if (set_.contains(path)) return;
  set_.insert(path);
  order_.append(path);
}

void Selection::remove(const QSet<QString>& paths) {
  if (!set_.intersects(paths)) return;
  set_.subtract(paths);
  const auto removed = [&](const QString& path) { return paths.contains(path); };
  order_.erase(std::remove_if(order_.begin(), order_.end(), removed), order_.end());
}

void Selection::keepOnly(const FileEntries& entries) {
  if (isEmpty()) return;
  QSet<QString> unlisted = set_;
  for (const FileEntryRef& entry : entries) unlisted.remove(entry->path);
  remove(unlisted);
}

FileEntries browseVisibleEntries(const BrowserState& state) {
  const QString filter = state.filter.trimmed().toLower();
  if (filter.isEmpty()) return state.entries;
  return those(state.entries,
               [&](const FileEntry& entry) { return entry.lowerName.contains(filter); });
}

FileEntries browseSelectedEntries(const BrowserState& state) {
  if (state.selectedPaths.isEmpty()) return {};
  return those(state.entries,
               [&](const FileEntry& entry) { return state.selectedPaths.contains(entry.path); });
}

FileEntries browseMergeChunk(const FileEntries& sorted, FileEntries chunk,
                             const BrowserState& state) {
  const DisplayOrder order{state.sortField, state.sortDirection == SortDirection::descending};
  std::sort(chunk.begin(), chunk.end(), order);
  FileEntries merged;
  merged.reserve(sorted.size() + chunk.size());
  // A chunk is small beside a long listing, so its places are searched, not walked to.
  auto rest = sorted.begin();
  for (FileEntryRef& entry : chunk) {
    const auto place = std::upper_bound(rest, sorted.end(), entry, order);
    std::copy(std::exchange(rest, place), place, std::back_inserter(merged));
    merged.append(std::move(entry));
  }
  std::copy(rest, sorted.end(), std::back_inserter(merged));
  return merged;
}

bool browseCanDropInto(const QString& target, const FileEntries& dragged, const QString& current) {
  const auto holds_target = [&](const FileEntryRef& entry) {
    return browseIsWithin(target, entry->path);
  };
  return !dragged.isEmpty() && target != current && std::ranges::none_of(dragged, holds_target);
}

}  // namespace ui
