#pragma once

#include <QString>
#include <atomic>

#include "browse/storage.h"
#include "fileview/parts/remote.h"

class QObject;

// One action on a remote item. The actions wait for the server, so they belong to a worker; they
// throw nothing. The object must outlive them, and serves for one at a time.
class FileOperation {
 public:
  // `file` is the item; for an upload and a new folder, the folder that gets it.
  FileOperation(std::shared_ptr<IProtocol_V2> protocol, FileRecord file);

  // For the next action; its progress begins anew. What was cancelled stays so.
  void SetFileData(FileRecord file);

  // Both give INVALID_HANDLE when they were cancelled; a download then leaves its part.
  AERROR DownloadFile(const std::string& local_path);
  // `replaced`, unless null, is the file that is to go, as a look-up gave it. ALREADY_EXISTS when
  // something else has the name by now.
  AERROR UploadFile(tsbr::Storage& storage, const std::string& local_path,
                    const FileRecord& replaced);
  void CloseHandle();  // Cancels the transfer, from any thread.
  bool IsCancelled() const { return !handle_->IsOpened(); }

  // `folder_id` is that of the folder which holds the item now.
  AERROR RenameFile(const std::string& name, const std::string& folder_id);
  AERROR MoveFile(const std::string& destination_id, const std::string& folder_id);
  // A folder goes with all that is in it; a link goes alone. A failure may leave a part.
  AERROR DeleteFile(const std::string& folder_id);
  AERROR CreateFolder(const std::string& name);

 protected:
  std::atomic<long long> position_ = 0;  // Of the connector's present request.
  std::atomic<long long> total_ = 0;

 private:
  template <class Call>
  AERROR Ask(Call call);
  AERROR Delete(_FS_FILE_V2 item, const std::string& folder_id);

  const std::shared_ptr<IProtocol_V2> protocol_;
  FileRecord file_;
  const std::shared_ptr<_FS_HANDLE> handle_ = std::make_shared<_FS_HANDLE>();
};

// A transfer that tells its receiver, by FBEVENT_TRANSFER_STATUS with its key, how far it is.
class FSFileOperation : public FileOperation {
 public:
  // The key is a new one, also for a second transfer of the same file.
  FSFileOperation(std::shared_ptr<IProtocol_V2> protocol, FileRecord file, QObject* receiver);

  const QString& key() const { return key_; }

  // For a repeating timer. Nothing is told before the first byte.
  void OnTimer() const { Report("downloading... %1% (%2 / %3)"); }
  void OnUploadTimer() const { Report("uploading... %1% (%2 / %3)"); }

 private:
  void Report(const QString& format) const;

  QObject* const receiver_;
  const QString key_;
};
