#pragma once

#include <QDialog>
#include <map>
#include <memory>

class FSFileOperation;
class QLabel;
class QListWidget;
class QListWidgetItem;
class QProgressBar;

enum TRANSFER_MODE : int { TRANSFER_DOWNLOAD = 0, TRANSFER_UPLOAD = 1 };

// One row of the window below.
class TransferItem : public QWidget {
  Q_OBJECT

 public:
  TransferItem(const QString& name, TRANSFER_MODE mode, QWidget* parent);

  void SetStatusText(const QString& text);
  void SetTransferProgressBar(double percent);

 private:
  QLabel* status_;
  QProgressBar* bar_;
};

// A browser's running transfers, by their keys. Closing the window cancels them all; a row goes
// only when it is removed, and the window hides with the last. GUI thread only.
class TransferProgressDlg : public QDialog {
  Q_OBJECT

 public:
  explicit TransferProgressDlg(QWidget* parent = nullptr);

  void AddTransferItem(const QString& name, std::shared_ptr<FSFileOperation> operation,
                       TRANSFER_MODE mode);
  // Both ignore an unknown key.
  void RemoveTransferItem(const QString& key);
  void SetStatus(const QString& key, double percent, const QString& text);
  int GetItemsSize() const { return static_cast<int>(rows_.size()); }

 protected:
  void closeEvent(QCloseEvent* event) override;

 private:
  struct Row {
    QListWidgetItem* entry;
    TransferItem* item;
    std::shared_ptr<FSFileOperation> operation;
  };

  void FitToRows();

  QListWidget* list_;
  std::map<QString, Row> rows_;
};
