#pragma once

#include <atomic>
#include <ctime>
#include <functional>
#include <mutex>
#include <string>

#include "common/closed_folder.h"
#include "common/learned_features.h"
#include "connectors/azure/enumeration.h"
#include "connectors/azure/refusals.h"
#include "connectors/azure/shared_key.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/http_connector.h"
#include "connectors/common/seen_times.h"
#include "connectors/common/tree_move.h"

namespace AZUREBLOB {

// Azure Blob Storage. The root holds the account's containers; an id is a container's name, then
// "/" and a blob's name. Folders exist only as prefixes of names. An empty one is kept alive by a
// marker: a blob named like the folder with "/" and one blank (other tools leave out the blank).
// Some tools also keep a stub: an empty blob of the folder's own name whose metadata say so. An
// account with real folders shows each of them as a stub.
class AzureBlob : public HttpConnector {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "azure_blob_storage",
      .module = "azureblob",
      .auth_type = kAuthForm,
      .features = kFeatureTrueTimes | kFeatureServerTimes | kFeatureStoredPathIds |
                  kFeatureRootTakesNoFiles | kFeatureMoveDropsReplaced,
  };
  static std::string AuthForm();
  static std::string OptionForm();

  explicit AzureBlob(IProtocolManager* manager)
      : AzureBlob(manager, kInfo,
                  Endpoint("azure_blob", "https://{account}.blob.core.windows.net/")) {}

  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;
  AERROR GetUserInfo(char* buf, int* len) override;

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;

  // items.cpp
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 protected:
  static constexpr int kEntriesPerPage = 5000;
  static constexpr char kOctetStream[] = "application/octet-stream";
  static constexpr char kMarkerName[] = " ";

  struct Request {
    const char* method;
    std::string path;  // nothing is encoded here
    CURLImpl::Arguments query = {};
    CURLImpl::Headers headers = {};
  };

  // What an upload sends.
  struct Content {
    std::shared_ptr<_FS_HANDLE> handle;
    ICacheIO* source;
    long long size;
    UPLOAD_FLAG flag;
  };

  AzureBlob(IProtocolManager* manager, const ConnectorInfo& info, std::string endpoint);

  // ---- What the Files service does differently ----

  // One level below a container or folder.
  virtual AERROR GetFiles(const std::string& path, IFileList& sink);
  // `answer` is the one that describes the item, or a failure for a folder that has no marker.
  virtual AERROR LookUp(const std::string& path, bool folder, _CURLRTN& answer);
  virtual AERROR MakeFolder(const std::string& path, _CURLRTN& answer);
  virtual Request DeleteRequest(const std::string& path, bool folder) const;
  virtual AERROR DeleteFolder(const std::string& path, bool with_content);
  virtual AERROR MoveFolder(const std::string& from, const std::string& to);
  // `answer` receives the last answer.
  virtual AERROR Store(const std::string& path, const Content& content, _CURLRTN& answer);
  // Whether copies and deletions can be told to spare what somebody has saved. Else a look goes
  // before them.
  virtual bool TakesConditions() const { return true; }
  // Whether a name may end in a dot, and addresses keep it.
  virtual bool KeepsLastDots() const { return false; }
  // The service's version, and what else tells it how to read the request.
  virtual CURLImpl::Headers HeadersFor(const Request& request) const;

  // ---- For both services ----

  const RefusalTable* refusals() const override { return &kRefusals; }
  bool IsFromService(const _CURLRTN& answer) override;
  void AddCommonHandlers(StatusHandlers& exact_handlers) override;

  // An id without the "/" that hosts may put before or after it.
  static std::string PathOf(std::string_view id);
  static std::string PathIn(std::string_view folder_id, const std::string& name);
  static bool IsContainer(const std::string& path) { return path.find('/') == std::string::npos; }

  // For builders: sets the request up and signs it, for a body of that length.
  void Prepare(CURLImpl& curl, const Request& request, long long content_length = 0) const;
  // A whole request without a body. FILE_NOT_FOUND for 404.
  AERROR Ask(const char* name, const Request& request, _CURLRTN* answer = nullptr);
  // Hands every entry of every page to `visit`; no further page is asked for once `*enough`.
  AERROR Enumerate(const char* name, Request request,
                   const std::function<void(const Entry&)>& visit, const bool* enough = nullptr,
                   const TransportErrors& errors = {});
  // Hands the entry `name` of the folder at `path` to the sink, if a drive can show it.
  void Show(const std::string& path, const std::string& name, const Entry& entry, IFileList& sink);
  ObjectStore Objects();

 private:
  bool IsStorable(const std::string& name) const;

  void OnOption(const std::string& name, const std::string& value) override;

  azure_sign::SharedKey key() const;
  std::string UrlOf(const std::string& path) const;
  bool FollowClock(const _CURLRTN& answer);
  AERROR CheckSignIn();
  AERROR GetContainerList(IFileList& sink, const TransportErrors& errors = {});
  AERROR GetFilesAtOnce(const std::string& prefix, std::vector<StoredObject>& blobs);
  AERROR FindAnyBelow(const std::string& path);
  AERROR FindStub(const std::string& path, _CURLRTN* answer = nullptr);
  AERROR MakeStub(const std::string& path);
  AERROR RemoveStub(const std::string& path);
  AERROR UploadSimpleItem(const std::string& path, const Content& content,
                          CURLImpl::Headers properties, _CURLRTN& answer);
  AERROR UploadLargeItem(const std::string& path, const Content& content,
                         CURLImpl::Headers properties, _CURLRTN& answer);
  AERROR FindProperties(const std::string& path, const Content& content, CURLImpl::Headers& out);

  // copy.cpp
  AERROR CopyFile(const std::string& from, const std::string& to);
  std::string ChecksumOf(const std::string& path);
  AERROR Copy(const std::string& from, const std::string& to, bool must_be_new = false);
  std::string AwaitCopy(const std::string& to, const std::string& copy_id);
  std::string CopyStatus(const std::string& to, const std::string& copy_id);

  const char* const type_;
  const std::string endpoint_;  // with "{account}"
  mutable std::mutex key_mutex_;
  azure_sign::SharedKey key_;
  // Written by Connect only, which the host calls before anything else that sends.
  std::string base_url_;
  std::atomic<std::time_t> clock_offset_ = 0;  // of the service's clock from ours
  SeenTimes seen_times_;
};

}  // namespace AZUREBLOB
