#include "ui/desktop/file_chooser.h"

#include <QFileDialog>
#include <QGuiApplication>
#include <QWindow>

#include "ui/state/completer.h"

namespace ui {
namespace {

// `mode` AnyFile asks where to save. Never through exec(): its inner loop would run other flows
// beneath this one.
Task<QStringList> choose(QFileDialog::FileMode mode, const QString& start) {
  const bool saving = mode == QFileDialog::AnyFile;
  auto* dialog = new QFileDialog;
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  dialog->setFileMode(mode);
  dialog->setAcceptMode(saving ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  dialog->setOption(QFileDialog::ShowDirsOnly, mode == QFileDialog::Directory);
  dialog->setOption(QFileDialog::DontUseCustomDirectoryIcons);  // Would read in every folder.
  // One file is asked for as a key or a certificate, and those lie in folders such as ~/.ssh.
  if (mode == QFileDialog::ExistingFile) dialog->setFilter(dialog->filter() | QDir::Hidden);
  dialog->setDirectory(saving || start.isEmpty() ? QDir::homePath() : start);
  if (saving) dialog->selectFile(start);

  const Completer<QStringList> chosen;
  QObject::connect(dialog, &QDialog::finished, [dialog, chosen](int result) {
    chosen.complete(result == QDialog::Accepted ? dialog->selectedFiles() : QStringList());
  });
  dialog->setWindowModality(Qt::ApplicationModal);
  dialog->winId();  // Makes the window, so that it can be tied to the one that asks.
  dialog->windowHandle()->setTransientParent(QGuiApplication::focusWindow());
  dialog->show();
  return chosen.wait();
}

Task<std::optional<QString>> chooseOne(QFileDialog::FileMode mode, QString start) {
  const QStringList paths = co_await choose(mode, start);
  if (paths.isEmpty()) co_return std::optional<QString>();
  co_return std::optional(paths.first());
}

}  // namespace

Task<std::optional<QString>> chooseFolder(QString start) {
  return chooseOne(QFileDialog::Directory, start);
}

Task<std::optional<QString>> chooseFile(QString start) {
  return chooseOne(QFileDialog::ExistingFile, start);
}

Task<QStringList> chooseFiles(QString start) { return choose(QFileDialog::ExistingFiles, start); }

Task<std::optional<QString>> chooseSavePath(QString suggested) {
  return chooseOne(QFileDialog::AnyFile, suggested);
}

}  // namespace ui
