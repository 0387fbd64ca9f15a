#include "fileview/browser/manager.h"

#include <QHeaderView>
#include <QtConcurrent/QtConcurrentRun>

#include "agent/tscore/tscore.h"
#include "common/places.h"
#include "fileview/browser/file_browser_dlg.h"
#include "fileview/locks/file_lock.h"
#include "fileview/transfers/local_files.h"
#include "fileview/tree/file_tree_model.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"

namespace {

// Holds the controllers that still wait for their servers, and waits for them at the end.
QWidget* EndedBrowsers() {
  static QWidget* holder = nullptr;
  if (!holder) {
    holder = new QWidget;
    qAddPostRoutine([] { delete std::exchange(holder, nullptr); });
  }
  return holder;
}

}  // namespace

FileBrowserManager::FileBrowserManager(TSCore* core, JsonObject& drive, QWidget* parent,
                                       FileBrowserTimes times)
    : parent_widget_(parent), core_(core), drive_(drive), times_(times) {
  FollowHostLogger();
  JsonObject info = drive["data"]["info"];
  drive_name_ = std::string(info["mount_info"]["name"]);
  drive_type_ = std::string(info["type"]);
  upload_notes_ = GetUploadNotesPath(drive.TextAt("id"));
  fb_file_open_msg_ = drive["fb_file_open_msg"];
  tree_model_ = new FileTreeModel(info["mount_info"]["remote_path"], this);
  browser_dlg_ = std::make_unique<FileBrowserDlg>(drive_name_, std::string(info["user_info"]),
                                                  drive_type_, nullptr);
  transfer_dlg_ = std::make_unique<TransferProgressDlg>();
  browser_dlg_->SetTransferProgressDlg(transfer_dlg_.get());
  if (!drive.TextAt("id").ends_with("_local")) {
    file_lock_ =
        std::make_unique<FileLock>(drive, TSCore::QueryDeviceID(), tree_model_, browser_dlg_.get());
  }
  if (parent) connect(browser_dlg_.get(), SIGNAL(DlgClosed()), parent, SLOT(OnCloseFileBrowser()));
  SetUpTree();

  OpenedCopy::DeleteTempFiles();
  browser_dlg_->show();
  // It may ask the user something, and until that is answered the host needs its browser.
  QMetaObject::invokeMethod(
      this, [this] { DoProtocolConnect(); }, Qt::QueuedConnection);
}

FileBrowserManager::~FileBrowserManager() {
  if (ending_.valid()) ending_.wait();
}

void FileBrowserManager::End() {
  closing_.Stop();
  oauth_.reset();
  folder_menu_.close();
  file_menu_.close();
  file_lock_.reset();
  browser_dlg_.reset();
  transfer_dlg_.reset();

  setParent(EndedBrowsers());
  ending_ = std::async(std::launch::async, [this, self = QPointer(this)] {
    transfer_threads_.Join();
    request_threads_.Join();
    for (QFuture<void>& task : pool_tasks_) task.waitForFinished();
    // The connector's own threads call back until it is released.
    std::shared_ptr<tsbr::Storage> last;
    {
      const std::lock_guard lock(connection_mutex_);
      last.swap(storage_);
    }
    last.reset();
    PostTo(self, [](FileBrowserManager& ended) { delete &ended; });
  });
}

void FileBrowserManager::SetUpTree() {
  FBTreeView* view = browser_dlg_->GetTreeView();
  view->setModel(tree_model_);
  view->setContextMenuPolicy(Qt::CustomContextMenu);
  view->header()->setStretchLastSection(false);
  view->header()->setMinimumSectionSize(80);
  view->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
  view->header()->setSectionResizeMode(0, QHeaderView::Stretch);
  connect(view, &QTreeView::expanded, this, &FileBrowserManager::OnExpand);
  connect(view, &QWidget::customContextMenuRequested, this,
          &FileBrowserManager::onCustomContextMenu);
  connect(view, &FBTreeView::TreeViewDoubleClickEvent, this,
          &FileBrowserManager::OnDoubleClickedTreeview);
}

void FileBrowserManager::ActivateFBWindow() {
  browser_dlg_->show();
  browser_dlg_->raise();
  browser_dlg_->activateWindow();
}

std::shared_ptr<tsbr::Storage> FileBrowserManager::storage() const {
  const std::lock_guard lock(connection_mutex_);
  return storage_;
}

std::shared_ptr<IProtocol_V2> FileBrowserManager::protocol() const {
  const std::shared_ptr<tsbr::Storage> connected = storage();
  return connected ? connected->protocol : nullptr;
}

std::string FileBrowserManager::root_id() const {
  const std::lock_guard lock(connection_mutex_);
  return root_id_;
}

std::string FileBrowserManager::IdOf(const FileTreeItem& folder) const {
  return folder.FileData() ? folder.FileData()->id : root_id();
}

void FileBrowserManager::PostError(const QString& title, const QString& message) {
  Post<FBEVENT_ERROR>(this, {title, message});
}

// The pool lets go of a task only after it has finished, so a task must not own the connector.
void FileBrowserManager::run(std::function<void()> task) {
  FollowHostLogger();
  browser_dlg_->StartLoading();
  pool_tasks_.erase(std::remove_if(pool_tasks_.begin(), pool_tasks_.end(),
                                   std::mem_fn(&QFuture<void>::isFinished)),
                    pool_tasks_.end());
  pool_tasks_ << QtConcurrent::run([this, task = std::move(task)] {
    RunGuarded(kLogQt, "Task", task);
    Post<FBEVENT_STOP_LOADING>(this);
  });
}

bool FileBrowserManager::event(QEvent* event) {
  if (closing_.IsStopped()) return QWidget::event(event);
  FBDispatch posted(event);
  posted.On<FBEVENT_START_LOADING>([&](auto&) { browser_dlg_->StartLoading(); });
  posted.On<FBEVENT_STOP_LOADING>([&](auto&) { browser_dlg_->StopLoading(); });
  posted.On<FBEVENT_INIT_MENU>([&](auto& with) { InitContextMenu(with.has_links); });
  posted.On<FBEVENT_SIGNED_IN>([&](auto&) { OnSignedIn(); });
  posted.On<FBEVENT_MULTI_FACTOR>([&](auto& with) { OnMultiFactor(with.sign_in); });
  posted.On<FBEVENT_LINK>([&](auto& with) { ShowLink(with.link); });
  posted.On<FBEVENT_MESSAGE>([&](auto& with) {
    OVMessageBox::Message(with.title, form::Literally(with.text), QDialogButtonBox::Ok,
                          browser_dlg_.get());
  });
  posted.On<FBEVENT_ERROR>([&](auto& with) {
    OVMessageBox::Error(with.title, form::Literally(with.text), QDialogButtonBox::Ok,
                        browser_dlg_.get());
  });

  posted.On<FBEVENT_INSERT_ROWS>([&](auto& listing) { OnListing(listing); });
  posted.On<FBEVENT_LISTING_FAILED>([&](auto& listing) { OnListingFailed(listing); });
  posted.On<FBEVENT_ITEM_REPORTED>([&](auto& with) { OnItemReported(with.folder_id, with.item); });
  posted.On<FBEVENT_REMOVE_ROWS>([&](auto& with) { OnItemRemoved(with.folder_id, with.item_id); });
  posted.On<FBEVENT_RELOAD>([&](auto& with) { ReloadFolder(with.folder); });

  posted.On<FBEVENT_TIMER>([&](auto& with) {
    if (with.interval.count() == 0) {
      delete with.timer;
    } else if (with.timer) {
      with.timer->start(with.interval);
    }
  });
  posted.On<FBEVENT_TRANSFER_STATUS>(
      [&](auto& with) { transfer_dlg_->SetStatus(with.key, with.percent, with.text); });
  posted.On<FBEVENT_TRANSFER_REMOVE>(
      [&](auto& with) { transfer_dlg_->RemoveTransferItem(with.key); });
  posted.On<FBEVENT_TRANSFER_DONE>([&](auto& with) {
    transfer_dlg_->RemoveTransferItem(with.key);
    if (transfer_dlg_->GetItemsSize() == 0) ReloadFolder(with.folder);
  });
  posted.On<FBEVENT_UPLOAD_CHECKED>([&](auto& checked) { OnUploadChecked(checked); });
  posted.On<FBEVENT_OPEN_COPY>([&](auto& copy) { OnCopyDownloaded(copy.key, copy.whole); });
  return posted.taken() || QWidget::event(event);
}
