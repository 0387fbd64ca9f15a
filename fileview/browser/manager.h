#pragma once

#include <QFuture>
#include <QMenu>
#include <QMouseEvent>
#include <map>

#include "browse/storage.h"
#include "common/stop_signal.h"
#include "fileview/browser/file_browser.h"
#include "fileview/connector/protocol_connecter.h"
#include "fileview/parts/fb_event.h"
#include "fileview/parts/workers.h"
#include "fileview/transfers/transfer_progress_dlg.h"
#include "fileview/tree/file_tree_item.h"
#include "signin/signin.h"

class FileBrowserDlg;
class FileLock;
class FileTreeModel;
class OpenedCopy;
class Semaphore;

// The controller of one browser window; it is never shown itself. See FileBrowser for what the host
// owes it.
//
// The tree and the widgets belong to the GUI thread. Workers get values and weak items, and answer
// with QFBEvents; the controller lives until they all have ended. While a dialog or a menu is open,
// rows may go and the host may end the browser: what follows one looks at both first.
class FileBrowserManager : public QWidget,
                           public IAuthCallback_V2,
                           public IFileChanges,
                           public IProtocolInfoSink {
  Q_OBJECT

 public:
  FileBrowserManager(TSCore* core, JsonObject& drive, QWidget* parent, FileBrowserTimes times);
  ~FileBrowserManager() override;

  // The host wants no more of it: the windows go at once, and the controller itself once nothing
  // waits for the server any more.
  void End();

  void ActivateFBWindow();
  void UpdateInfo(const JsonObject& info);

  // These come on the threads of the sign-in library and of the connector.
  void AuthComplete(AERROR result) override;
  WId GetParent() override { return 0; }
  int GetBrowserFlags() override { return 0x21; }
  void WriteProtocolInfo(const char* json) override;
  AERROR Added(const char* parent_id, const _FS_FILE_V2* file) override;
  AERROR Removed(const char* parent_id, const char*, char, const char* id, const char*) override;
  AERROR Changed(const char*, const _FS_FILE_V2*) override { return AERROR::NOT_SUPPORTED; }
  AERROR Refresh(const char*) override { return AERROR::NOT_SUPPORTED; }

 protected:
  bool event(QEvent* event) override;

 private:
  using Item = FileTreeItem::Ptr;
  using Transfer = std::shared_ptr<FSFileOperation>;
  using CheckedUpload = FBPayload<FBEVENT_UPLOAD_CHECKED>;

  // manager.cpp
  void SetUpTree();
  void PostError(const QString& title, const QString& message);  // Any thread.
  void run(std::function<void()> task);            // On the global pool, while the spinner turns.
  std::shared_ptr<tsbr::Storage> storage() const;  // Any thread, as are the next two.
  std::shared_ptr<IProtocol_V2> protocol() const;
  std::string root_id() const;
  std::string IdOf(const FileTreeItem& folder) const;

  // manager_connect.cpp
  void DoProtocolConnect();
  bool AskForCredentials(JsonObject& connect_info);
  void CreateConnectThead(const JsonObject& connect_info);
  void ConnectAndList(const JsonObject& connect_info, const std::string& remote_root);
  void FailToConnect(const QString& message);
  void OnSignedIn();
  void OnMultiFactor(const JsonObject& sign_in);

  // manager_listing.cpp
  void OnExpand(const QModelIndex& index);
  void ReloadFolder(const WeakFolder& folder);
  void List(const Item& folder, const QString& title, const QString& failure);
  Item EndOfListing(const WeakFolder& folder, int number);
  void OnListing(const FBPayload<FBEVENT_INSERT_ROWS>& listing);
  void OnListingFailed(const FBPayload<FBEVENT_LISTING_FAILED>& listing);
  Item FindFolder(const std::string& id) const;
  Item FolderToChange(const std::string& id);
  void OnItemReported(const std::string& folder_id, const FileRecord& file);
  void OnItemRemoved(const std::string& folder_id, const std::string& item_id);

  // manager_menus.cpp
  void InitContextMenu(bool has_links);
  void onCustomContextMenu(const QPoint& point);
  void OnDoubleClickedTreeview(QMouseEvent* event);
  void Lock(const Item& item);
  void Unlock(const Item& item, bool force);
  void ShowLockedFilesList();

  // manager_actions.cpp
  // The row that shows the item now, which a reload may have replaced; null when there is none.
  Item Current(const Item& item) const;
  bool FailedActionLockedFile(const FileTreeItem& item, const QString& action);
  void RefuseLocked(const _FS_FILE_V2& item, const QString& action);
  std::optional<std::string> AskForName(const std::string& present);
  bool CheckDuplicateFileName(const FileTreeItem& folder, const std::string& name);
  void RefuseName(const std::string& name);  // Any thread.
  static QString SameNameText(const std::string& name);
  void GiveName(const Item& folder, const std::string& name, const std::string& self,
                const QString& title, const QString& failure, std::function<AERROR()> give);
  void Rename(const Item& chosen);
  void Move(const Item& chosen);
  void Delete(const Item& chosen);
  void NewFolder(const Item& chosen);
  void GetShareableLink(const Item& item);
  void ShowLink(const QString& link);

  // manager_transfers.cpp
  void BeginTransfer(const Transfer& transfer, const std::string& local_path, TRANSFER_MODE mode,
                     std::function<AERROR()> work, std::function<void(bool whole)> then);
  void FailTransfer(TRANSFER_MODE mode);
  void SaveToDownloads(const Item& item);
  void DownloadTo(const Item& item);
  void Download(const FileRecord& file, const QString& folder, bool tell_path);
  void DoOpenFile(const Item& item);
  void OnCopyDownloaded(const QString& key, bool whole);
  void TellPath(const QString& title, const std::string& path);
  void Upload(const Item& chosen);
  void OnUploadChecked(const CheckedUpload& checked);
  bool MayReplace(const CheckedUpload& folder, const _FS_FILE_V2& existing);
  // The files that were chosen at once take turns.
  void UploadOne(const CheckedUpload& folder, const CheckedUpload::Chosen& file,
                 const std::shared_ptr<Semaphore>& turns);

  const QPointer<QWidget> parent_widget_;
  TSCore* const core_;
  JsonObject& drive_;
  const FileBrowserTimes times_;
  std::string drive_name_, drive_type_, upload_notes_;
  bool fb_file_open_msg_ = false;

  FileTreeModel* tree_model_ = nullptr;
  std::unique_ptr<FileBrowserDlg> browser_dlg_;
  std::unique_ptr<TransferProgressDlg> transfer_dlg_;
  std::unique_ptr<FileLock> file_lock_;  // Null for a local drive.

  QMenu folder_menu_, file_menu_;  // Empty until it is connected.
  std::map<QAction*, std::function<void(const Item&)>> item_actions_;
  QAction *action_lock_ = nullptr, *action_unlock_ = nullptr, *action_force_unlock_ = nullptr,
          *action_locked_list_ = nullptr;
  std::map<QString, std::shared_ptr<OpenedCopy>> copies_on_their_way_;  // By transfer key.

  std::unique_ptr<ProtocolConnecter> connecter_;
  std::shared_ptr<IOAuth2_V3> oauth_;
  mutable std::mutex connection_mutex_;  // The connect thread sets the next two.
  std::shared_ptr<tsbr::Storage> storage_;
  std::string root_id_;

  StopSignal closing_;
  Workers request_threads_, transfer_threads_;
  QList<QFuture<void>> pool_tasks_;
  std::future<void> ending_;
};
