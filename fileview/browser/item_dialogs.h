#pragma once

#include <QDialog>
#include <string>

class QLineEdit;

// Asks for a new name of the item, or, with an empty `name`, for that of a new folder. It checks
// nothing.
class RenameDlg : public QDialog {
  Q_OBJECT

 public:
  RenameDlg(const std::string& name, QWidget* parent);

  QString GetText() const;

 private:
  QLineEdit* edit_;
};

// Asks whether to delete the item.
class DeleteDlg : public QDialog {
  Q_OBJECT

 public:
  DeleteDlg(const std::string& name, QWidget* parent);
};
