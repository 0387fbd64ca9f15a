#pragma once

#include <functional>
#include <string>

#include "connectors/common/oauth_service.h"

// An OAuth service whose ids are paths, which travel as query arguments, and whose files are
// downloaded through temporary links. The root's id is empty. It reports no changes, and its quota
// is the one at the time of the sign-in.
class PathService : public OAuthService {
 public:
  static constexpr unsigned long long kFeatures =
      kFeatureTrueTimes | kFeatureServerTimes | kFeatureStoredPathIds;
  static std::string OptionForm();

  // FS_NEED_AUTHORIZE before Connect.
  AERROR GetRootID(char* buf, int* len) override;

  // What FindDownload answers when there is no link, FILE_READ_FAILED when the download fails.
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;

 protected:
  using Arguments = CURLImpl::Arguments;

  struct Link {
    std::string url;
    std::string method = "GET";
  };

  PathService(IProtocolManager* manager, const ConnectorInfo& info, const char* scheme)
      : OAuthService(manager, info, StoredTokens::kBoth, scheme) {}

  virtual std::string AccountUrl() const = 0;
  // Throws for an answer that lacks something.
  virtual void ReadAccount(const JsonObject& answer, Account& account) const = 0;
  // Gives up once `cancelled` answers true.
  virtual AERROR FindDownload(const std::string& id, const std::function<bool()>& cancelled,
                              Link* link) = 0;

  // The server that the link leads to has failed, isn't there, or has sent nothing until the host
  // gave up. One that refuses a link, or whose content the host doesn't take, is well.
  virtual void OnServerFailed(const Link& /*link*/) {}

  // Query, with a wait and a new try after 429 and 503.
  AERROR Ask(const char* name, const RequestBuilder& builder,
             const StatusHandlers& class_handlers = {}, StatusHandlers exact_handlers = {});

  // For builders: a signed request without a body, and one whose body is a whole file.
  _CURLRTN Call(CURLImpl& curl, const char* method, std::string url,
                const Arguments& arguments = {}) const;
  _CURLRTN SendFile(CURLImpl& curl, _UPLOADCTX& file) const;

  // Fills `record` with the item that an operation has just left at `path`. Should it be missing,
  // that is FAILED: FILE_NOT_FOUND would say that the operation's source was.
  AERROR Refill(const std::string& path, _FS_FILE_V2* record);

  static std::string PathOf(const char* id) { return *id ? id : "/"; }
  static void AddJsonHeaders(CURLImpl& curl);

 private:
  AERROR FetchAccount(Account& account, bool first) override;
};
