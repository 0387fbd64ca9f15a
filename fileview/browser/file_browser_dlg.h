#pragma once

#include <QDialog>
#include <QTreeView>
#include <string>

class FlatLoading;

class FBTreeView : public QTreeView {
  Q_OBJECT

 public:
  explicit FBTreeView(QWidget* parent = nullptr);

 signals:
  void TreeViewDoubleClickEvent(QMouseEvent* event);  // Before a folder expands or collapses.

 protected:
  void mouseDoubleClickEvent(QMouseEvent* event) override;
};

// The browser's window: a header with the storage's icon, the account and a spinner, and the tree.
class FileBrowserDlg : public QDialog {
  Q_OBJECT

 public:
  // Throws FAILED when the name or the subtitle is empty.
  FileBrowserDlg(const std::string& name, const std::string& subtitle, const std::string& type,
                 QWidget* parent);

  FBTreeView* GetTreeView() const { return tree_view_; }

  // The spinner turns until each start has had its stop.
  void StartLoading();
  void StopLoading();

  void SetTransferProgressDlg(QDialog* dlg) { transfer_dlg_ = dlg; }  // It closes with this one.

  void reject() override { close(); }  // Escape would only hide it, and nobody would be told.

 signals:
  void DlgClosed();  // The receiver may delete the window.

 protected:
  void closeEvent(QCloseEvent* event) override;

 private:
  FBTreeView* tree_view_;
  FlatLoading* loading_;
  QDialog* transfer_dlg_ = nullptr;
};
