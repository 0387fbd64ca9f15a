#include "fileview/browser/item_dialogs.h"

#include <QCoreApplication>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "fileview/parts/file_looks.h"
#include "widgets/kit/form.h"

using namespace form;

namespace {

QLayout* Buttons(QDialog* dialog, const char* context, const char* yes, const char* no) {
  dialog->setWindowFlag(Qt::WindowContextHelpButtonHint, false);
  auto* ok = Make<QPushButton>("okButton", QCoreApplication::translate(context, yes));
  auto* cancel = Make<QPushButton>("cancelButton", QCoreApplication::translate(context, no));
  for (QPushButton* button : {ok, cancel}) button->setMinimumWidth(80);
  QObject::connect(ok, &QPushButton::clicked, dialog, &QDialog::accept);
  QObject::connect(cancel, &QPushButton::clicked, dialog, &QDialog::reject);
  return Row("hboxLayout", {GrowingRight(131, 31), ok, cancel});
}

}  // namespace

RenameDlg::RenameDlg(const std::string& name, QWidget* parent) : QDialog(parent) {
  Begin(this, "Rename", {400, 128});
  setWindowTitle(name.empty() ? tr("Create Directory") : tr("Rename"));
  QLabel* label = PlainLabel("label");
  label->setText(name.empty() ? tr("Directory name:") : tr("New name:"));
  label->setFixedHeight(30);
  edit_ = Make<QLineEdit>("lineEdit", QString::fromStdString(name));
  edit_->setAccessibleName(label->text());
  edit_->setMinimumHeight(30);
  Fill(this, Column("verticalLayout_2", {Column("verticalLayout", {label, edit_}, 0),
                                         Buttons(this, "Rename", "OK", "Cancel")}));
}

QString RenameDlg::GetText() const { return edit_->text(); }

DeleteDlg::DeleteDlg(const std::string& name, QWidget* parent) : QDialog(parent) {
  Begin(this, "DeleteFile", {400, 147});
  setWindowTitle(tr("Delete File"));
  auto* image = Make<QLabel>("labelImage");
  ShowPicture(image, BrowserImage("file_delete_128.png"));
  QLabel* question = PlainLabel("labelDelete");
  question->setWordWrap(true);
  question->setText(Wrappable(QObject::tr("Are you sure you want to delete \"") +
                              QString::fromStdString(name) + "\"?"));
  Fill(this, Column("verticalLayout", {Row("horizontalLayout", {image, question}, 12),
                                       Buttons(this, "DeleteFile", "Yes", "No")}));
}
