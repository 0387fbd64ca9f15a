#include "ui/browse/record_cache.h"

#include "ui/browse/file_entry.h"

namespace ui {

RecordCache::Node* RecordCache::findNode(const QString& path) {
  Node* node = &root_;
  for (const QString& name : browseSegmentsOf(path)) {
    const auto child = node->children.find(name);
    if (child == node->children.end()) return nullptr;
    node = child->second.get();
  }
  return node;
}

void RecordCache::put(const QString& path, std::unique_ptr<Node> node) {
  if (Node* folder = findNode(browseParentOf(path))) {
    folder->children[browseBasename(path)] = std::move(node);
  }
}

void RecordCache::putListing(const QString& folder, Children listed, bool complete) {
  Node* const parent = findNode(folder);
  if (!parent) return;
  for (auto& [name, known] : parent->children) {
    const auto fresh = listed.find(name);
    if (fresh != listed.end() && fresh->second->isDir && fresh->second->id == known->id) {
      fresh->second->children = std::move(known->children);
    }
  }
  if (!complete) listed.merge(parent->children);
  parent->children = std::move(listed);
}

void RecordCache::forget(const QString& path) {
  if (Node* folder = findNode(browseParentOf(path))) folder->children.erase(browseBasename(path));
}

}  // namespace ui
