// Rename, move, delete, new folder and shareable link: a question, the checks, and a task.
#include <QApplication>
#include <QClipboard>

#include "common/path.h"
#include "common/protocol_call.h"
#include "fileview/browser/file_browser_dlg.h"
#include "fileview/browser/item_dialogs.h"
#include "fileview/browser/manager.h"
#include "fileview/browser/select_folder.h"
#include "fileview/locks/file_lock.h"
#include "fileview/transfers/file_operation.h"
#include "fileview/tree/file_tree_model.h"
#include "widgets/kit/gui_thread.h"

FileBrowserManager::Item FileBrowserManager::Current(const Item& item) const {
  if (tree_model_->IfPresent(item)) return item;
  const Item successor = tree_model_->GetRootItem()->FindItemFromID(item->FileData()->id);
  const bool same = successor && successor->GetFilePath() == item->GetFilePath() &&
                    IsFolder(*successor->FileData()) == IsFolder(*item->FileData());
  return same ? successor : nullptr;
}

// Says so, and returns true, when the item is locked or holds a lock.
bool FileBrowserManager::FailedActionLockedFile(const FileTreeItem& item, const QString& action) {
  if (!FileLock::IsLockedFile(item)) return false;
  RefuseLocked(*item.FileData(), action);
  return true;
}

void FileBrowserManager::RefuseLocked(const _FS_FILE_V2& item, const QString& action) {
  const QString message =
      IsFolder(item)
          ? tr("%1 failed because the locked file is in the folder. Unlock the file and try again.")
          : tr("%1 failed because the file is locked. Unlock the file and try again.");
  PostError(action, message.arg(action));
}

// Nothing for an empty answer either.
std::optional<std::string> FileBrowserManager::AskForName(const std::string& present) {
  std::string name;
  RunDialog(new RenameDlg(present, browser_dlg_.get()), [&](RenameDlg& dialog) {
    // A text that was left as it is stands for the name's own bytes, which may be no UTF-8.
    const QString text = dialog.GetText();
    name = text == QString::fromStdString(present) ? present : text.toStdString();
  });
  if (name.empty()) return std::nullopt;
  return name;
}

// Says so, and returns true, when a row of the folder has the name.
bool FileBrowserManager::CheckDuplicateFileName(const FileTreeItem& folder,
                                                const std::string& name) {
  if (!FindByName(folder.ChildRecords(), name)) return false;
  RefuseName(name);
  return true;
}

void FileBrowserManager::RefuseName(const std::string& name) {
  PostError(tr("Failed Action"), SameNameText(name));
}

QString FileBrowserManager::SameNameText(const std::string& name) {
  return tr("A file with the same name as %1 exists.").arg(QString::fromStdString(name));
}

// The rows may be old, and many servers replace what has the name: so it is sought in a fresh
// listing too. A name with "/" would put the item elsewhere, where nobody has looked.
void FileBrowserManager::GiveName(const Item& folder, const std::string& name,
                                  const std::string& self, const QString& title,
                                  const QString& failure, std::function<AERROR()> give) {
  if (!IsPlainName(name)) return PostError(title, failure);
  if (CheckDuplicateFileName(*folder, name)) return;
  run([=, this, id = IdOf(*folder), folder = WeakFolder(folder)] {
    const std::optional<FileRecords> neighbours = ListFolder(*protocol(), id);
    if (neighbours && IsNameTaken(*protocol(), id, *neighbours, name, self))
      return RefuseName(name);
    if (!neighbours || give() != AERROR::SUCCESS) return PostError(title, failure);
    Post<FBEVENT_RELOAD>(this, {folder});
  });
}

void FileBrowserManager::Rename(const Item& chosen) {
  if (FailedActionLockedFile(*chosen, tr("Rename"))) return;
  const std::optional<std::string> name = AskForName(chosen->FileData()->name);
  if (!name) return;
  const QString failure = tr("Failed to rename file with %1").arg(QString::fromStdString(*name));
  const Item item = Current(chosen);
  if (!item) return PostError(tr("Rename"), failure);
  if (FailedActionLockedFile(*item, tr("Rename"))) return;
  GiveName(item->Parent(), *name, item->FileData()->id, tr("Rename"), failure,
           [this, name, file = item->FileData(), from = IdOf(*item->Parent())] {
             return FileOperation(protocol(), file).RenameFile(*name, from);
           });
}

void FileBrowserManager::NewFolder(const Item& chosen) {
  const std::optional<std::string> name = AskForName("");
  if (!name) return;
  const QString failure = tr("Failed to create new folder.");
  const Item folder = Current(chosen);
  if (!folder) return PostError(tr("New folder"), failure);
  GiveName(folder, *name, {}, tr("New folder"), failure, [this, name, file = folder->FileData()] {
    return FileOperation(protocol(), file).CreateFolder(*name);
  });
}

void FileBrowserManager::Move(const Item& chosen) {
  if (FailedActionLockedFile(*chosen, tr("Move"))) return;
  FileRecord target;
  if (!RunDialog(new SelectFolder(protocol(), request_threads_, browser_dlg_.get()),
                 [&](SelectFolder& picker) { target = picker.GetSelectedFile(); }))
    return;
  const auto fail = [this](const QString& message) { PostError(tr("Move File"), message); };
  const Item item = Current(chosen);
  if (!item || !target) return fail(tr("Failed to move file."));
  if (FailedActionLockedFile(*item, tr("Move"))) return;

  run([=, this, file = item->FileData(), from = IdOf(*item->Parent()),
       folder = WeakFolder(item->Parent())] {
    const std::optional<FileRecords> neighbours = ListFolder(*protocol(), target->id);
    if (!neighbours) return fail(tr("Failed to move file to destination folder."));
    if (IsNameTaken(*protocol(), target->id, *neighbours, file->name))
      return fail(tr("Destination folder has a file with the same name."));
    if (FileOperation(protocol(), file).MoveFile(target->id, from) != AERROR::SUCCESS)
      return fail(tr("Failed to move file."));
    Post<FBEVENT_RELOAD>(this, {folder});
  });
}

void FileBrowserManager::Delete(const Item& chosen) {
  if (!RunDialog(new DeleteDlg(chosen->FileData()->name, browser_dlg_.get()))) return;
  const auto fail = [this] { PostError(tr("Delete File"), tr("Failed to delete file.")); };
  const Item item = Current(chosen);
  if (!item) return fail();
  if (FailedActionLockedFile(*item, tr("Delete"))) return;

  run([=, this, file = item->FileData(), from = IdOf(*item->Parent()),
       folder = WeakFolder(item->Parent())] {
    if (FileOperation(protocol(), file).DeleteFile(from) != AERROR::SUCCESS) return fail();
    Post<FBEVENT_RELOAD>(this, {folder});
  });
}

void FileBrowserManager::GetShareableLink(const Item& item) {
  run([this, shown = item->FileData()] {
    const std::shared_ptr<IProtocol_V2> connector = protocol();
    _FS_FILE_V2 file = *shown;
    std::string link;
    const AERROR result = CallProtocol(
        *connector, nullptr, [&](char**) { return connector->GetShareableLink(&file, link); });
    if (result != AERROR::SUCCESS)
      return PostError(tr("Get Shareable Link"), tr("Failed to get shareable link."));
    Post<FBEVENT_LINK>(this, {QString::fromStdString(link)});
  });
}

void FileBrowserManager::ShowLink(const QString& link) {
  QApplication::clipboard()->setText(link);
  const QString message =
      tr("Successful to get shareable link.\n%1\nClick the OK button to copy the shareable link.");
  Post<FBEVENT_MESSAGE>(this, {tr("Get Shareable Link"), message.arg(link)});
}
