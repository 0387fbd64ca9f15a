// Downloading, opening and uploading: each transfer has a row in the transfer window and a thread.
#include <QDesktopServices>
#include <QFileDialog>
#include <QStandardPaths>
#include <QUrl>
#include <filesystem>

#include "common/path.h"
#include "common/scope_exit.h"
#include "common/semaphore.h"
#include "fileview/browser/file_browser_dlg.h"
#include "fileview/browser/manager.h"
#include "fileview/locks/file_lock.h"
#include "fileview/transfers/file_operation.h"
#include "fileview/transfers/local_files.h"
#include "fileview/tree/file_tree_model.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"

namespace {

std::string Bytes(const QString& path) { return QFile::encodeName(path).toStdString(); }

QString Shown(const std::string& path) { return QFile::decodeName(path.c_str()); }

std::string NameOf(const QString& path) { return QFileInfo(path).fileName().toStdString(); }

// A part is left to the user, but an empty file would only pass for the download.
void RemoveIfEmpty(const std::string& path) {
  std::error_code error;
  if (std::filesystem::file_size(path, error) == 0) std::filesystem::remove(path, error);
}

}  // namespace

// `work` and `then` run on the transfer's thread; `then` must take the row away.
void FileBrowserManager::BeginTransfer(const Transfer& transfer, const std::string& local_path,
                                       TRANSFER_MODE mode, std::function<AERROR()> work,
                                       std::function<void(bool)> then) {
  const bool upload = mode == TRANSFER_UPLOAD;
  transfer_dlg_->AddTransferItem(Shown(get_file_name(local_path)), transfer, mode);
  transfer_dlg_->show();
  const QPointer timer = new QTimer(this);
  connect(timer, &QTimer::timeout, this, [upload, watched = std::weak_ptr(transfer)] {
    if (const Transfer running = watched.lock())
      upload ? running->OnUploadTimer() : running->OnTimer();
  });

  transfer_threads_.Start([=, this, key = transfer->key()] {
    const auto interval = upload ? times_.upload_progress : times_.download_progress;
    Post<FBEVENT_TIMER>(this, {timer, interval});
    const bool whole = work() == AERROR::SUCCESS;
    Post<FBEVENT_TIMER>(this, {timer});
    if (whole) {
      if (!upload) closing_.WaitFor(times_.completion);
      Post<FBEVENT_TRANSFER_STATUS>(
          this, {key, 100, upload ? tr("Upload Complete.") : tr("Download Complete.")});
      closing_.WaitFor(times_.completion);
    } else {
      FailTransfer(mode);
    }
    then(whole);
  });
}

void FileBrowserManager::FailTransfer(TRANSFER_MODE mode) {
  if (mode == TRANSFER_UPLOAD) return PostError(tr("Upload"), tr("Failed to upload the file."));
  PostError(tr("File downloading failed"), tr("Can not download file from server."));
}

void FileBrowserManager::TellPath(const QString& title, const std::string& path) {
  if (!fb_file_open_msg_) return;
  Post<FBEVENT_MESSAGE>(
      this, {title, Shown(path) + tr("\nFile path notifications can be turned off in SETTINGS.")});
}

void FileBrowserManager::SaveToDownloads(const Item& item) {
  const QString folder = QStandardPaths::writableLocation(QStandardPaths::DownloadLocation);
  if (folder.isEmpty() || !QDir().mkpath(folder)) return FailTransfer(TRANSFER_DOWNLOAD);
  Download(item->FileData(), folder, true);
}

void FileBrowserManager::DownloadTo(const Item& item) {
  auto* chooser = new QFileDialog(browser_dlg_.get());
  chooser->setFileMode(QFileDialog::Directory);
  RunDialog(chooser, [&](QFileDialog& dialog) {
    for (const QString& folder : dialog.selectedFiles()) Download(item->FileData(), folder, false);
  });
}

void FileBrowserManager::Download(const FileRecord& file, const QString& folder, bool tell_path) {
  const std::optional<std::string> path = GetDownloadPath(Bytes(folder), file->name);
  if (!path) return FailTransfer(TRANSFER_DOWNLOAD);
  const auto transfer = std::make_shared<FSFileOperation>(protocol(), file, this);
  BeginTransfer(
      transfer, *path, TRANSFER_DOWNLOAD, [=] { return transfer->DownloadFile(*path); },
      [=, this](bool whole) {
        if (!whole) RemoveIfEmpty(*path);
        Post<FBEVENT_TRANSFER_REMOVE>(this, {transfer->key()});
        if (whole && tell_path) TellPath(tr("Download file path"), *path);
      });
}

void FileBrowserManager::DoOpenFile(const Item& item) {
  const std::shared_ptr<OpenedCopy> copy = OpenedCopy::Make(item->FileData()->name);
  if (!copy) return PostError(tr("File Open"), tr("Failed to create temporary directory."));
  const auto transfer = std::make_shared<FSFileOperation>(protocol(), item->FileData(), this);
  copies_on_their_way_[transfer->key()] = copy;
  BeginTransfer(
      transfer, copy->path(), TRANSFER_DOWNLOAD,
      [=] {
        if (const AERROR result = transfer->DownloadFile(copy->path())) return result;
        return copy->NoteDownloaded() ? AERROR::SUCCESS : AERROR::FILE_WRITE_FAILED;
      },
      [=, this](bool whole) {
        Post<FBEVENT_OPEN_COPY>(this, {transfer->key(), whole});
      });
}

void FileBrowserManager::OnCopyDownloaded(const QString& key, bool whole) {
  transfer_dlg_->RemoveTransferItem(key);
  const std::shared_ptr<OpenedCopy> copy = copies_on_their_way_.extract(key).mapped();
  if (!whole) {
    copy->Remove();  // Or the next window does.
    return;
  }
  if (!QDesktopServices::openUrl(QUrl::fromLocalFile(Shown(copy->path()))))
    TS_LOG(WARNING, kLogQt, "No application has opened %s", copy->path().c_str());
  TellPath(tr("File open path"), copy->path());

  auto* delete_timer = new QTimer(this);
  connect(delete_timer, &QTimer::timeout, delete_timer, [copy, delete_timer] {
    if (copy->Remove()) delete_timer->deleteLater();
  });
  delete_timer->start(times_.opened_copy);
}

void FileBrowserManager::Upload(const Item& chosen) {
  auto* chooser = new QFileDialog(browser_dlg_.get());
  chooser->setFileMode(QFileDialog::ExistingFiles);
  QStringList paths;
  if (!RunDialog(chooser, [&](QFileDialog& dialog) { paths = dialog.selectedFiles(); })) return;
  const Item folder = Current(chosen);
  if (!folder) return FailTransfer(TRANSFER_UPLOAD);

  run([this, paths, file = folder->FileData(), place = folder->GetFilePath(),
       folder = WeakFolder(folder)] {
    std::optional<FileRecords> records = ListFolder(*protocol(), file->id);
    CheckedUpload checked{folder, file, place};
    for (const QString& path : paths) {
      FileRecord replaced;
      if (!records || !FindReplaced(*protocol(), file->id, *records, NameOf(path), &replaced))
        return FailTransfer(TRANSFER_UPLOAD);
      checked.chosen.push_back({path, replaced});
    }
    checked.present = std::move(*records);
    Post<FBEVENT_UPLOAD_CHECKED>(this, std::move(checked));
  });
}

// The free names go first: they may not stay free while the user thinks about the others.
void FileBrowserManager::OnUploadChecked(const CheckedUpload& checked) {
  std::vector<CheckedUpload::Chosen> contested;
  // There may be hundreds, and each that is being sent takes several descriptors.
  const auto turns = std::make_shared<Semaphore>(3);
  FileRecords taken = checked.present;  // Also by the chosen files, which may look alike.
  for (const CheckedUpload::Chosen& file : checked.chosen) {
    if (FindLookAlike(taken, NameOf(file.path))) {
      contested.push_back(file);
    } else {
      taken.push_back(std::make_shared<_FS_FILE_V2>());
      taken.back()->name = NameOf(file.path);
      UploadOne(checked, file, turns);
    }
  }
  const QPointer self(this);
  for (const CheckedUpload::Chosen& file : contested) {
    // One that only looks alike is asked about too: another of the chosen may be on its way.
    const FileRecord same = FindByName(checked.present, NameOf(file.path));
    if (MayReplace(checked, same ? *same : *FindLookAlike(taken, NameOf(file.path))))
      UploadOne(checked, file, turns);
    if (!self || closing_.IsStopped()) return;
  }
}

// Asks, or says why not. One's own lock is no obstacle: it was taken in order to change the file.
bool FileBrowserManager::MayReplace(const CheckedUpload& folder, const _FS_FILE_V2& existing) {
  const auto refused = [&] {
    const bool locked =
        file_lock_ && file_lock_->IsLockedByOther(folder.path + "/" + existing.name);
    if (locked) RefuseLocked(existing, tr("Upload"));
    return locked;
  };
  if (IsFolder(existing)) {
    RefuseName(existing.name);
    return false;
  }
  // The lock may come while the question is open.
  return !refused() &&
         OVMessageBox::Question(tr("Upload"), form::Literally(SameNameText(existing.name)),
                                QDialogButtonBox::Yes | QDialogButtonBox::No, browser_dlg_.get()) &&
         !refused();
}

void FileBrowserManager::UploadOne(const CheckedUpload& folder, const CheckedUpload::Chosen& file,
                                   const std::shared_ptr<Semaphore>& turns) {
  const std::string local_path = Bytes(file.path);
  const auto transfer = std::make_shared<FSFileOperation>(protocol(), folder.record, this);
  BeginTransfer(
      transfer, local_path, TRANSFER_UPLOAD,
      [=, this, storage = storage(), replaced = file.replaced, name = NameOf(file.path)] {
        turns->Wait();
        const ScopeExit next([&] { turns->Post(); });
        // Those that still wait when all are cancelled must not ask a silent server one by one.
        if (transfer->IsCancelled()) return AERROR::INVALID_HANDLE;
        const AERROR result = transfer->UploadFile(*storage, local_path, replaced);
        if (result == AERROR::ALREADY_EXISTS) RefuseName(name);
        return result;
      },
      [this, folder = folder.folder, key = transfer->key()](bool) {
        Post<FBEVENT_TRANSFER_DONE>(this, {key, folder});
      });
}
