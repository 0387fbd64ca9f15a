#include "fileview/browser/manager.h"

#include <QHeaderView>
#include <QtConcurrent/QtConcurrentRun>

#include "agent/tscore/tscore.h"
#include "fileview/browser/file_browser_dlg.h"
#include "fileview/locks/file_lock.h"
#include "fileview/transfers/local_files.h"
#include "fileview/tree/file_tree_model.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/kit/form.h"

FileBrowserManager::FileBrowserManager(TSCore* core, JsonObject& drive, QWidget* parent,
                                       FileBrowserTimes times)
    : QWidget(parent), parent_widget_(parent), core_(core), drive_(drive), times_(times) {
  hide();
  FollowHostLogger();
  JsonObject info = drive["data"]["info"];
  drive_name_ = std::string(info["mount_info"]["name"]);
  drive_type_ = std::string(info["type"]);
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
  DoProtocolConnect();
}

FileBrowserManager::~FileBrowserManager() {
  closing_.Stop();
  oauth_.reset();
  transfer_threads_.Join();
  connect_thread_.Join();
  for (QFuture<void>& task : pool_tasks_) task.waitForFinished();

  // Each of these may hold the connector, whose own threads call back until it is released.
  file_lock_.reset();
  browser_dlg_.reset();
  transfer_dlg_.reset();
  std::shared_ptr<IProtocol_V2> last;
  {
    const std::lock_guard lock(connection_mutex_);
    last.swap(protocol_);
  }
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

std::shared_ptr<IProtocol_V2> FileBrowserManager::protocol() const {
  const std::lock_guard lock(connection_mutex_);
  return protocol_;
}

std::string FileBrowserManager::root_id() const {
  const std::lock_guard lock(connection_mutex_);
  return root_id_;
}

std::string FileBrowserManager::IdOf(const FileTreeItem& folder) const {
  return folder.FileData() ? folder.FileData()->id : root_id();
}

void FileBrowserManager::Post(FBEvent kind, FBPayload payload) {
  QFBEvent::Post(this, kind, std::move(payload));
}

void FileBrowserManager::PostError(const QString& title, const QString& message) {
  Post(FBEVENT_ERROR, {.text1 = title, .text2 = message});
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
    Post(FBEVENT_STOP_LOADING);
  });
}

bool FileBrowserManager::event(QEvent* event) {
  const QFBEvent* posted = QFBEvent::From(event);
  if (!posted) return QWidget::event(event);
  const FBPayload& with = posted->payload;
  switch (posted->kind) {
    case FBEVENT_START_LOADING:
      browser_dlg_->StartLoading();
      break;
    case FBEVENT_STOP_LOADING:
      browser_dlg_->StopLoading();
      break;
    case FBEVENT_MESSAGE:
      OVMessageBox::Message(with.text1, form::Literally(with.text2), QDialogButtonBox::Ok,
                            browser_dlg_.get());
      break;
    case FBEVENT_ERROR:
      OVMessageBox::Error(with.text1, form::Literally(with.text2), QDialogButtonBox::Ok,
                          browser_dlg_.get());
      break;
    case FBEVENT_SIGNED_IN:
      OnSignedIn();
      break;
    case FBEVENT_MULTI_FACTOR:
      OnMultiFactor();
      break;
    case FBEVENT_INIT_MENU:
      InitContextMenu(with.number);
      break;
    case FBEVENT_INSERT_ROWS:
    case FBEVENT_LISTING_FAILED:
      OnListing(with, posted->kind == FBEVENT_LISTING_FAILED);
      break;
    case FBEVENT_ITEM_REPORTED:
      OnItemReported(with.folder_id, with.records.front());
      break;
    case FBEVENT_REMOVE_ROWS:
      OnItemRemoved(with.folder_id, with.item_id);
      break;
    case FBEVENT_RELOAD:
      ReloadFolder(with.item);
      break;
    case FBEVENT_LINK:
      ShowLink(with.text1);
      break;
    case FBEVENT_UPLOAD_CHECKED:
      OnUploadChecked(with);
      break;
    case FBEVENT_OPEN_COPY:
      OnCopyDownloaded(with.text1, with.number);
      break;
    case FBEVENT_TIMER:
      if (with.timer && with.number) with.timer->start(with.number);
      if (!with.number) delete with.timer;
      break;
    case FBEVENT_TRANSFER_STATUS:
      transfer_dlg_->SetStatus(with.text1, with.percent, with.text2);
      break;
    case FBEVENT_TRANSFER_REMOVE:
      transfer_dlg_->RemoveTransferItem(with.text1);
      break;
    case FBEVENT_TRANSFER_DONE:
      transfer_dlg_->RemoveTransferItem(with.text1);
      if (transfer_dlg_->GetItemsSize() == 0) ReloadFolder(with.item);
      break;
    default:
      return QWidget::event(event);
  }
  return true;
}
