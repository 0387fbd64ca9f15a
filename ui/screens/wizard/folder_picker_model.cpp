#include "ui/screens/wizard/folder_picker_model.h"

namespace ui {

FolderPickerModel::FolderPickerModel(DriveAddController& run) : tree_(std::in_place, run) {
  tree_->Follow(this, &FolderPickerModel::Refresh);
}

void FolderPickerModel::toggle(const QString& key) {
  if (tree_) Spawn(tree_->toggle(key.toInt()));
}

void FolderPickerModel::select(const QString& key) {
  if (tree_) tree_->select(key.toInt());
}

void FolderPickerModel::Refresh() {
  std::vector<RemoteFolderRow> rows;
  for (const RemoteFolderNode* node : flattenRemoteFolders(tree_->root())) {
    rows.push_back({QString::number(node->number), node->id, node->name, node->depth,
                    node->expanded, node->loading, node->childless(),
                    selection() && selection()->id == node->id});
  }
  rows_.SetRows(std::move(rows));
  loading_ = tree_->loading();
  failed_ = tree_->failed();
  emit changed();
}

}  // namespace ui
