// The rows of RemoteFolderPicker.qml.
#pragma once

#include "ui/state/list_model.h"
#include "ui/state/view.h"
#include "ui/wizard/remote_folder_tree.h"

namespace ui {

struct RemoteFolderRow {
  Q_GADGET
 public:
  TS_FIELD(QString, key)  // The node's number.
  TS_FIELD(QString, id)
  TS_FIELD(QString, name)
  TS_FIELD(int, depth)
  TS_FIELD(bool, expanded)
  TS_FIELD(bool, loading)
  TS_FIELD(bool, childless)
  TS_FIELD(bool, selected)
  bool operator==(const RemoteFolderRow&) const = default;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::RemoteFolderRow)

namespace ui {

class FolderPickerModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(bool loading MEMBER loading_ NOTIFY changed)
  Q_PROPERTY(bool failed MEMBER failed_ NOTIFY changed)
  Q_PROPERTY(QObject* rows READ rows CONSTANT)

 public:
  explicit FolderPickerModel(DriveAddController& run);

  QObject* rows() { return &rows_; }
  const RemoteFolderNode* selection() const { return tree_ ? tree_->selection() : nullptr; }

  // Asks for nothing more. The rows stay as they are.
  void close() { tree_.reset(); }

  Q_INVOKABLE void toggle(const QString& key);
  Q_INVOKABLE void select(const QString& key);

 signals:
  void changed();

 private:
  void refresh();

  std::optional<RemoteFolderTree> tree_;
  ListModel<RemoteFolderRow> rows_;
  bool loading_ = true, failed_ = false;
};

}  // namespace ui
