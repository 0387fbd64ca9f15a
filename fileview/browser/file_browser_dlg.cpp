#include "fileview/browser/file_browser_dlg.h"

#include <QCloseEvent>
#include <QLabel>

#include "common/aerror.h"
#include "fileview/parts/file_looks.h"
#include "widgets/controls/flat_loading.h"
#include "widgets/kit/form.h"

FBTreeView::FBTreeView(QWidget* parent) : QTreeView(parent) {
  setAttribute(Qt::WA_MacShowFocusRect, false);
  setUniformRowHeights(true);
}

void FBTreeView::mouseDoubleClickEvent(QMouseEvent* event) {
  emit TreeViewDoubleClickEvent(event);
  QTreeView::mouseDoubleClickEvent(event);
}

FileBrowserDlg::FileBrowserDlg(const std::string& name, const std::string& subtitle,
                               const std::string& type, QWidget* parent)
    : QDialog(parent, Qt::Window) {
  if (name.empty() || subtitle.empty()) throw AERROR::FAILED;
  using namespace form;
  Begin(this, "FileBrowser", {810, 562});
  setWindowTitle(QString::fromStdString(name) + " - File Browser");

  auto* icon = Make<QLabel>("protocol_icon");
  ShowPicture(icon, QString(":/FileBrowser/%1_icon.png").arg(type.c_str()));
  QLabel* account = MakeHeaderLabel("drive_subtitle");
  account->setFixedHeight(32);
  account->setText(QString::fromStdString(subtitle));
  auto* busy = Row("loading_layout", {loading_ = MakeSpinner(), GrowingRight(0)});
  QWidget* header =
      Fill(Make<QWidget>("menubar"),
           Row("horizontalLayout", {Row("horizontalLayout_2", {icon, account}), busy}));
  PaintAmber(header);

  auto* body = Column("verticalLayout_2", {tree_view_ = Make<FBTreeView>("treeView")});
  body->setContentsMargins(8, 8, 8, 8);
  Fill(this, Column("verticalLayout", {header, body}, 0), 0);
}

void FileBrowserDlg::StartLoading() { loading_->Ref(); }

void FileBrowserDlg::StopLoading() { loading_->Rel(); }

void FileBrowserDlg::closeEvent(QCloseEvent* event) {
  if (transfer_dlg_) transfer_dlg_->close();
  event->accept();
  emit DlgClosed();
}
