#include "fileview/transfers/transfer_progress_dlg.h"

#include <QLabel>
#include <QListWidget>
#include <QProgressBar>
#include <algorithm>

#include "fileview/transfers/file_operation.h"
#include "widgets/kit/form.h"

namespace {

constexpr QSize kRow(290, 76);
constexpr int kInset = 5;
constexpr int kInnerWidth = kRow.width() - 2 * kInset;
constexpr int kMostRowsShown = 5;

}  // namespace

TransferItem::TransferItem(const QString& name, TRANSFER_MODE mode, QWidget* parent)
    : QWidget(parent) {
  using namespace form;
  Begin(this, "Form1", kRow);
  QLabel* title = PlainLabel("name");
  title->setText(title->fontMetrics().elidedText(name, Qt::ElideMiddle, kInnerWidth));
  status_ = PlainLabel("status");
  status_->setText(mode ? tr("Preparing Upload...") : tr("Preparing Download..."));
  for (QLabel* label : {title, status_}) label->setFixedSize(kInnerWidth, 18);
  bar_ = Make<QProgressBar>("progress");
  bar_->setFixedSize(kInnerWidth, 20);
  bar_->setAlignment(Qt::AlignCenter);
  bar_->setValue(0);
  Fill(this, Column("verticalLayout", {title, status_, bar_}, kInset), kInset);
}

void TransferItem::SetStatusText(const QString& text) { status_->setText(text); }

void TransferItem::SetTransferProgressBar(double percent) {
  bar_->setValue(static_cast<int>(std::clamp(percent, 0.0, 100.0)));
}

TransferProgressDlg::TransferProgressDlg(QWidget* parent) : QDialog(parent) {
  using namespace form;
  Begin(this, "Dialog", kRow);
  setWindowTitle(tr("File Download"));
  list_ = Make<QListWidget>("list");
  list_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  list_->setFrameShape(QFrame::NoFrame);
  list_->setSelectionMode(QAbstractItemView::NoSelection);
  list_->setFocusPolicy(Qt::NoFocus);
  Fill(this, Column("verticalLayout_2", {list_}, 0), 0);
  setMinimumSize(kRow);
  setMaximumSize(kRow.width(), kMostRowsShown * kRow.height());
}

void TransferProgressDlg::AddTransferItem(const QString& name,
                                          std::shared_ptr<FSFileOperation> operation,
                                          TRANSFER_MODE mode) {
  setWindowTitle(mode ? tr("File Upload") : tr("File Download"));
  const Row row{new QListWidgetItem(list_), new TransferItem(name, mode, this), operation};
  row.entry->setSizeHint(kRow);
  list_->setItemWidget(row.entry, row.item);
  rows_[operation->key()] = row;
  FitToRows();
}

void TransferProgressDlg::RemoveTransferItem(const QString& key) {
  if (const auto row = rows_.extract(key)) delete row.mapped().entry;
  FitToRows();
  if (rows_.empty()) hide();
}

void TransferProgressDlg::FitToRows() { resize(kRow.width(), GetItemsSize() * kRow.height()); }

void TransferProgressDlg::SetStatus(const QString& key, double percent, const QString& text) {
  const auto row = rows_.find(key);
  if (row == rows_.end()) return;
  row->second.item->SetStatusText(text);
  row->second.item->SetTransferProgressBar(percent);
}

void TransferProgressDlg::closeEvent(QCloseEvent* event) {
  for (const auto& [key, row] : rows_) row.operation->CloseHandle();
  QDialog::closeEvent(event);
}
