#include "ui/screens/wizard/folder_picker_model.h"

namespace ui {

FolderPickerModel::FolderPickerModel(DriveAddController& run) : tree_(std::in_place, run) {
  tree_->follow(this, &FolderPickerModel::refresh);
}

void FolderPickerModel::toggle(const QString& key) {
  if (tree_) spawn(tree_->toggle(key.toInt()));
}

void FolderPickerModel::select(const QString& key) {
  if (tree_) tree_->select(key.toInt());
}

void FolderPickerModel::refresh() {
  std::vector<RemoteFolderRow> rows;
  for (const RemoteFolderNode* node : flattenRemoteFolders(tree_->root())) {
    rows.push_back({QString::number(node->number), node->id, node->name, node->depth,
                    node->expanded, node->loading, node->childless(),
                    selection() && selection()->id == node->id});
  }
  rows_.setRows(std::move(rows));
  loading_ = tree_->loading();
  failed_ = tree_->failed();
  emit changed();
}

}  // namespace ui
