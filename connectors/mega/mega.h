#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "connectors/common/account_info.h"
#include "connectors/common/connector.h"
#include "connectors/mega/client.h"
#include "connectors/mega/log_bridge.h"
#include "connectors/mega/transfer_listener.h"

namespace MEGANZ {

// MEGA, through its SDK, which holds the account's whole tree. An id is the item's path, "/a/b".
// The service lets a folder hold several items of one name, of which a path reaches only one, so
// nothing here ever makes a second item of a name that is in use. Every operation answers
// INVALID_PARAMETER before Connect.
class MEGA : public Connector {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "meganz",
      .module = "webdav",  // the text that hosts know this connector by
      .auth_type = kAuthForm,
      .features = kFeatureTrueTimes | kFeatureServerTimes | kFeatureStoredPathIds,
      .root_id = "/"};
  static std::string AuthForm();
  static std::string OptionForm();

  explicit MEGA(IProtocolManager* manager);
  ~MEGA() override { DropClient(); }

  // MULTI_FACTOR_REQUIRED asks for another call with the code as "passphrase". NOT_SUPPORTED in a
  // build without the SDK.
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;
  AERROR GetIdentifier(char*, int*) override { return AERROR::NOT_SUPPORTED; }
  AERROR GetUserInfo(char* buf, int* len) override;
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;

  // nodes.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 private:
  using Node = std::unique_ptr<mega::MegaNode>;
  using Listener = SynchronousDataTransferListener;

  void OnOption(const std::string& key, const std::string& value) override;
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  void OnProxy(const ProxySettings& proxy) override { proxy_ = proxy; }

  AERROR MakeClient();
  void SetUpClient();
  void DropClient();
  // What an error of the SDK's means. One of the session is one of the sign-in.
  AERROR ResultOf(int sdk_error);
  // A session that has ended is replaced once there is a password that hasn't been tried.
  AERROR CheckSession();
  bool HasSession();
  AERROR RenewSession();
  // One request to the service, unless it has refused the sign-in.
  template <class Start>
  AERROR Ask(Start start) {
    return sign_in_refused() ? AERROR::AUTH_FAILED : ResultOf(Request(start).error());
  }
  // Gives the SDK's error code.
  int SignIn(const std::string& code);
  AERROR FetchQuota(Account& account);

  // Of a file and a folder of one name, the one that `attr` tells of; if it doesn't, the folder.
  Node Find(const std::string& path, unsigned attr = 0);
  Node FindFile(const std::string& path);
  Node FindSource(const std::string& path, unsigned attr);
  bool IsFree(const std::string& destination);
  // Fills `record` with the item that an operation has just left at `path`; FAILED without one.
  AERROR Refill(const std::string& path, _FS_FILE_V2* record);
  AERROR RenameNode(mega::MegaNode& node, const std::string& from, const std::string& to);
  std::string TravellingName(const std::string& from, const std::string& to);

  void Abandon(std::unique_ptr<Listener> read);
  int TryUpload(const std::string& parent, const std::shared_ptr<_FS_HANDLE>& handle,
                ICacheIO& source, const _FS_FILE_V2& record);

  std::mutex credentials_mutex_;  // guards these two
  std::string user_;
  std::string password_;
  std::atomic<bool> has_new_password_ = false;
  std::atomic<bool> is_signed_in_ = false;  // with the account's whole tree
  std::mutex renewal_mutex_;                // guards no data: all need the one sign-in that runs
  std::string user_agent_ = "Tessara (gzip)";
  ProxySettings proxy_;
  AccountInfo quota_;

  // All that the client points to comes before it, and so outlives it.
  TSMegaLogger log_bridge_;
  mega::MegaProxy client_proxy_;
  std::mutex abandoned_mutex_;
  std::vector<std::unique_ptr<Listener>> abandoned_reads_;
  std::string database_folder_;
  std::unique_ptr<mega::MegaApi> client_;
};

}  // namespace MEGANZ
