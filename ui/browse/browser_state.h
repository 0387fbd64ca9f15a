// What the browser shows, and the rules of its order and its selection.
#pragma once

#include <QSet>
#include <exception>

#include "ui/browse/file_entry.h"

namespace ui {

enum class BrowserSortField { name, modified, size };
enum class SortDirection { ascending, descending };

// Paths, in the order in which they were selected. Cheap to copy.
class Selection {
 public:
  const QVector<QString>& paths() const { return order_; }
  bool contains(const QString& path) const { return set_.contains(path); }
  int size() const { return order_.size(); }
  bool isEmpty() const { return order_.isEmpty(); }

  void add(const QString& path);
  void remove(const QSet<QString>& paths);
  void keepOnly(const FileEntries& entries);

  // The order does not count.
  bool operator==(const Selection& other) const { return set_ == other.set_; }

 private:
  QVector<QString> order_;
  QSet<QString> set_;
};

struct BrowserState {
  bool selectionMode() const { return !selectedPaths.isEmpty(); }

  FileEntries entries;  // Folders first, each kind sorted.
  bool isLoading = false;
  std::exception_ptr error;
  BrowserSortField sortField = BrowserSortField::name;
  SortDirection sortDirection = SortDirection::ascending;
  Selection selectedPaths;
  QString driveGuid;  // Empty in the launcher.
  QString path;
  int loaded = 0;
  bool truncated = false;
  bool busy = false;        // A change that the user asked for in this folder is running.
  bool isPlanning = false;  // It is being looked up what an upload will meet.
  QString filter;
};

// Both in the listing's order. The selected ones include those that the filter hides.
FileEntries browseVisibleEntries(const BrowserState& state);
FileEntries browseSelectedEntries(const BrowserState& state);

// `sorted`, which is in the state's order, with the entries of `chunk` in their places.
FileEntries browseMergeChunk(const FileEntries& sorted, FileEntries chunk,
                             const BrowserState& state);

// Whether entries of the folder `current` can be moved into the folder `target`.
bool browseCanDropInto(const QString& target, const FileEntries& dragged, const QString& current);

}  // namespace ui
