#include "fileview/browser/select_folder.h"

#include <QApplication>
#include <QFileIconProvider>
#include <QHeaderView>
#include <QPushButton>
#include <QTreeWidget>
#include <set>

#include "common/protocol_call.h"
#include "common/text_result.h"
#include "fileview/parts/file_looks.h"
#include "widgets/controls/flat_loading.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"

namespace {

constexpr int kSpinnerColumn = 1;

int NumberOf(const QTreeWidgetItem* item) { return item->data(0, Qt::UserRole).toInt(); }

}  // namespace

SelectFolder::SelectFolder(std::shared_ptr<IProtocol_V2> protocol, Workers& workers,
                           QWidget* parent)
    : QDialog(parent), protocol_(std::move(protocol)), workers_(workers) {
  using namespace form;
  Begin(this, "SelectFolder", {419, 567});
  setWindowTitle(tr("Select Folder"));
  tree_ = Make<QTreeWidget>("treeWidget");
  tree_->setColumnCount(2);
  tree_->setUniformRowHeights(true);
  tree_->setHeaderHidden(true);
  tree_->setIconSize({30, 30});
  tree_->header()->setStretchLastSection(false);
  tree_->header()->setSectionResizeMode(0, QHeaderView::Stretch);
  tree_->header()->setSectionResizeMode(kSpinnerColumn, QHeaderView::ResizeToContents);
  auto* ok = Make<QPushButton>("pushButton_ok", tr("OK"));
  auto* cancel = Make<QPushButton>("pushButton_cancel", tr("Cancel"));
  ok->setEnabled(false);
  Fill(this, Column("verticalLayout_2",
                    {Column("verticalLayout", {tree_}), Row("horizontalLayout", {ok, cancel})}));

  connect(tree_, &QTreeWidget::itemExpanded, this, &SelectFolder::OnFolderExpand);
  connect(tree_, &QTreeWidget::itemSelectionChanged, ok, [ok] { ok->setEnabled(true); });
  connect(ok, &QPushButton::clicked, this, &QDialog::accept);
  connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
  FindRoot();
}

FileRecord SelectFolder::GetSelectedFile() const {
  const QList<QTreeWidgetItem*> selected = tree_->selectedItems();
  return selected.size() == 1 ? rows_[NumberOf(selected.front())].folder : nullptr;
}

void SelectFolder::FindRoot() {
  workers_.Start([self = QPointer(this), protocol = protocol_] {
    // Not every connector knows its user; the folders are there all the same.
    std::string user;
    const AERROR named = CallProtocol(*protocol, nullptr, [&](char**) {
      return ReceiveText(std::bind_front(&IProtocol_V2::GetUserInfo, protocol), &user);
    });
    if (named != AERROR::SUCCESS || user.empty()) user = "/";
    FileRecord root;
    if (const auto id = AskRootID(*protocol)) {
      root = std::make_shared<_FS_FILE_V2>();
      root->id = root->name = *id;
    }
    PostTo(self, [=](SelectFolder& picker) { picker.OnRoot(user.c_str(), root); });
  });
}

void SelectFolder::OnRoot(const QString& user, const FileRecord& root) {
  if (root) {
    AddFolder(tree_->invisibleRootItem(), root, user);
    return rows_[0].item->setExpanded(true);
  }
  const QPointer self(this);
  OVMessageBox::Error(QApplication::tr("Folder listing failed"),
                      QApplication::tr("Can not retrieve folder list from server."),
                      QDialogButtonBox::Ok, this);
  if (self) reject();
}

void SelectFolder::AddFolder(QTreeWidgetItem* parent, FileRecord folder, const QString& name) {
  auto* item = new QTreeWidgetItem(parent, {name});
  item->setIcon(0, QFileIconProvider().icon(QFileIconProvider::Folder));
  item->setData(0, Qt::UserRole, static_cast<int>(rows_.size()));
  item->setSizeHint(kSpinnerColumn, {30, 30});
  item->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
  rows_.push_back({item, std::move(folder)});
}

void SelectFolder::AddNewFolders(int row, const FileRecords& folders) {
  QTreeWidgetItem* parent = rows_[row].item;
  std::set<std::string> shown;
  for (int child = 0; child < parent->childCount(); ++child)
    shown.insert(rows_[NumberOf(parent->child(child))].folder->id);
  for (const FileRecord& folder : folders) {
    if (IsFolder(*folder) && shown.insert(folder->id).second)
      AddFolder(parent, folder, QString::fromStdString(folder->name));
  }
  parent->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
}

void SelectFolder::OnFolderExpand(QTreeWidgetItem* item) {
  FlatLoading* spinner = MakeSpinner();
  tree_->setItemWidget(item, kSpinnerColumn, spinner);
  spinner->Ref();
  workers_.Start([self = QPointer(this), protocol = protocol_, row = NumberOf(item),
                  id = rows_[NumberOf(item)].folder->id] {
    const auto entries = ListFolder(*protocol, id);
    PostTo(self, [=](SelectFolder& picker) { picker.OnListing(row, entries); });
  });
}

void SelectFolder::OnListing(int row, const std::optional<FileRecords>& entries) {
  tree_->removeItemWidget(rows_[row].item, kSpinnerColumn);
  if (entries) return AddNewFolders(row, *entries);
  OVMessageBox::Error(tr("Folder listing failed"), tr("Can not retrieve folder list from server."),
                      QDialogButtonBox::Ok, this);
}
