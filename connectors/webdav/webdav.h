// The connector for WebDAV servers (RFC 4918, with the quota of RFC 4331). Ids: see address.h.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "common/http/host_call.h"
#include "connectors/common/http_connector.h"
#include "connectors/common/password_trust.h"
#include "connectors/common/true_sizes.h"
#include "connectors/webdav/address.h"
#include "connectors/webdav/listed_tags.h"
#include "connectors/webdav/multistatus.h"

namespace WEBDAV {

using WebDAVExponentialBackoff = BackoffOn<http::kForbidden, http::kTooManyRequests,
                                           http::kInternalServerError, http::kGatewayTimeout>;
// Of a look for which somebody waits: the host pauses, and does other things meanwhile.
using WebDAVHurriedBackoff =
    BackoffOn<http::kForbidden, http::kInternalServerError, http::kGatewayTimeout>;
using WebDAVReadBackoff =
    BackoffOn<http::kTooManyRequests, http::kInternalServerError, http::kGatewayTimeout>;
// Nextcloud locks a file, and the folders above it, while somebody reads it.
using WebDAVMutationBackoff =
    BackoffOn<http::kLocked, http::kTooManyRequests, http::kInternalServerError,
              http::kServiceUnavailable, http::kGatewayTimeout>;
using WebDAVDeleteBackoff =
    BackoffOn<http::kLocked, http::kTooManyRequests, http::kServiceUnavailable>;
using WebDAVUploadBackoff =
    BackoffOn<http::kForbidden, http::kConflict, http::kLocked, http::kTooManyRequests,
              http::kInternalServerError, http::kServiceUnavailable, http::kGatewayTimeout>;

// A proxy on the way has got no answer.
constexpr bool IsUnanswered(int status) {
  return status == http::kBadGateway || status == http::kGatewayTimeout;
}

class WebDAV : public HttpConnector {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "dav",
      .module = "webdav",
      .auth_type = kAuthForm,
      .features = kFeatureTrueTimes | kFeatureServerTimes | kFeaturePathIds};

  explicit WebDAV(IProtocolManager* manager) : HttpConnector(manager, kInfo) {}

  // forms.cpp
  static std::string AuthForm();
  static std::string OptionForm();

  // webdav.cpp
  AERROR GetUserInfo(char* buf, int* len) override;
  AERROR GetIdentifier(char*, int*) override { return AERROR::NOT_SUPPORTED; }

  // sign_in.cpp
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;

  // mutations.cpp
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 private:
  // What options and the sign-in decide about every request.
  struct Settings {
    Address address;
    std::string user, password;
    intptr_t sign_in = 0;  // Counts them, and each request bears the number of its own.
    unsigned long auth_schemes = CURLAUTH_ANY;
    bool verify_certificate = true;
    bool old_ciphers = false;  // For a server whose handshake failed with the usual ones.
    bool gzip = true;
    std::string user_agent;
  };

  void OnOption(const std::string& key, const std::string& value) override;
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  AERROR BeforeAttempt() override;
  void PrepareRequest(CURLImpl& curl) override;
  void AddCommonHandlers(StatusHandlers& exact_handlers) override;

  Address address() const;
  static TransportErrors UnreachableServer();  // The failures of the network, as TIMEDOUT.

  // HttpConnector's, for all but a sign-in. RETRY where the server has stayed too busy: after a
  // TIMEDOUT it would pass for one that is away.
  template <class Policy = ExponentialBackoff>
  AERROR Query(const char* name, const RequestBuilder& builder, const StatusHandlers& classes = {},
               StatusHandlers exact = {}, TransportErrors errors = {}, _CURLRTN* copy = nullptr) {
    const AERROR result = HttpConnector::Query<Policy>(name, builder, classes, std::move(exact),
                                                       std::move(errors), copy);
    return result == AERROR::FAILED && HostCall::Current().was_busy() ? AERROR::RETRY : result;
  }
  // Has `msg` tell of a lock, if that was the reason.
  static void ExplainLock(const _CURLRTN& refusal, char** msg);

  // Performs `request` with the ending, none or "/", that the server wants for the URL of a file or
  // a folder.
  _CURLRTN WithUrlEnding(bool folder, const std::function<_CURLRTN(const char* ending)>& request);

  void ReadSignIn(const char* sign_in_json);
  AERROR SignIn();
  // What a 401 means: AUTH_FAILED, AUTH_RETRY, ACCESS_DENIED where only that item is kept from the
  // user, TIMEDOUT, or RETRY when there is a new password since.
  AERROR CheckSignIn(const _CURLRTN& refusal);
  bool IsOfEarlierSignIn(const _CURLRTN& refusal) const;
  AERROR TrySignIn();  // ACCESS_DENIED where the server takes it; else as above.
  AERROR AskForRoot();
  void NoteTaken(const _CURLRTN& answer);

  enum class Depth { kItem = 0, kChildren = 1 };
  static constexpr char kItemProperties[] =
      "<D:resourcetype /><D:getcontentlength /><D:creationdate /><D:getlastmodified />"
      "<D:getetag />";

  // One PROPFIND. `answer` is filled from a 2xx answer.
  _CURLRTN Propfind(CURLImpl& curl, const std::string& id, bool folder, Depth depth,
                    const char* properties, Multistatus* answer);
  static bool IsWellFormed(const Multistatus& answer, const char* operation);
  static bool HasItems(const Multistatus& answer, const char* operation);
  void FillRecord(const nodeinfo& node, std::string id, _FS_FILE_V2* record) const;
  void NoteTag(const nodeinfo& node, const _FS_FILE_V2& record, bool looked_up);
  AERROR _GetFileInfo(const std::string& id, _FS_FILE_V2* out);
  void LearnWays(const _CURLRTN& stored);
  _CURLRTN Put(CURLImpl& curl, const std::string& id, _UPLOADCTX& body);
  // Whether the host should repeat an upload to that folder.
  bool IsForbiddenForNow(const std::string& folder, bool is_forbidden);
  // False when that may have damaged the file.
  bool TryTakenName(const std::string& id, const _UPLOADCTX& sent, ICacheIO& source);
  // Whether the server has refused the very version that it has, or has none left to spare.
  bool IsRefusedInVain(const std::string& id, const std::string& tag);
  // Asks for the file itself how long it is, and remembers that for `node`.
  AERROR Measure(const nodeinfo& node, _FS_FILE_V2* record);
  // The same without a listing. `packed`: that is not the length of the file as it is stored,
  // unless it is stored so.
  AERROR MeasureContent(const std::string& id, long long* size, bool* packed);
  static AERROR NotFound(_CURLRTN& answer);  // The meaning of a 404 to these requests.

  // One download for Read.
  AERROR Fetch(const char* id, long long offset, long long length,
               const std::shared_ptr<_FS_HANDLE>& handle, IFetchCallback* sink, char** msg);

  // Whether the answer to a change may be a login page, a hotel's or a proxy's, that has come in
  // the place of the server's own. It says "200" to everything.
  static bool MayBePage(const _CURLRTN& answer);
  // Reads back an item that was just put at `id`. Unless a page may have said so, it is there also
  // when the server now keeps silent.
  AERROR Confirm(const std::string& id, _FS_FILE_V2* record, bool by_page = false);
  AERROR ConfirmStored(const std::string& id, _FS_FILE_V2* record);  // The same after a PUT.
  // The same after one that a page may have answered. ALREADY_EXISTS when another file is there.
  AERROR ConfirmContent(const std::string& id, const _UPLOADCTX& sent, ICacheIO& source,
                        _FS_FILE_V2* record);
  void RefreshQuota();

  static AERROR CheckDone(const _CURLRTN& answer);
  AERROR SendMove(const std::string& from, const std::string& to, const _FS_FILE_V2& item,
                  char** msg);
  _CURLRTN SendBare(CURLImpl& curl, const char* method, const std::string& id, bool folder);

  mutable std::mutex mutex_;  // Guards the next six.
  Settings settings_;
  std::chrono::steady_clock::time_point next_quota_request_;
  // Each try with an old password counts, so all who are refused share one.
  std::shared_future<AERROR> sign_in_trial_;
  std::thread::id trying_thread_;  // That of the one who does.
  PasswordTrust trust_;
  // By folder: all uploads to it.
  std::map<std::string, std::chrono::steady_clock::time_point> forbidden_since_;

  TrueSizes true_sizes_;
  ListedTags listed_tags_;
  std::atomic<bool> sharepoint_ = false;
  std::atomic<bool> convert_names_ = false;
  std::atomic<unsigned long long> used_space_ = 1;

  // What the server has shown of itself.
  std::atomic<bool> reports_quota_ = true;
  std::atomic<bool> wants_folder_slash_ = false;
  std::atomic<Destination> destination_ = Destination::kUrl;
  std::atomic<bool> knows_destination_ = false;  // A move has succeeded with that.
  std::atomic<bool> keeps_tags_ = true;          // Some have a new one for each look.
  // Whether it refuses an upload that is to replace a version with another tag. Nothing is known
  // before the first upload over a file.
  std::atomic<std::optional<bool>> compares_tags_;
  // Whether it refuses an upload whose name must be new, and isn't. The first small one finds out.
  std::atomic<std::optional<bool>> spares_taken_names_;
};

}  // namespace WEBDAV
