#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "connectors/common/connector.h"
#include "connectors/ftpcore/listing_line.h"
#include "connectors/ftpcore/pool.h"

namespace _FTP {

// What the FTP and the SFTP connector share: their settings, the pool of the last sign-in, and the
// transfer of files. An item's id is "/" and its path below the drive's folder.
class SessionConnector : public Connector {
 public:
  SessionConnector(IProtocolManager* manager, const ConnectorInfo& info, Settings::Type type);

  AERROR SetOpt(const char* key, const char* value) override;

 protected:
  void OnOptionField(const std::string& name, JsonObject& entry) override;
  bool LineMoves() const override;
  void OnConnectTimeout(int seconds) override;
  void OnProxy(const ProxySettings& proxy) override;

  Settings settings() const;
  // The change also reaches the sessions that the present pool makes from now on.
  void ChangeSettings(const std::function<void(Settings&)>& change);

  // Keeps the text for GetCredential, and has `read` take each of its values into the settings.
  // False when it is unreadable; the values before the flaw stay.
  bool ReadSignIn(const char* text,
                  void (*read)(Settings& settings, const std::string& name, JsonObject& entry));

  // Replaces the pool by one with the present settings, and signs in its first session.
  AERROR SignIn();
  // Null before the first SignIn.
  std::shared_ptr<pool> sessions() const;

  // Once the server has refused the sign-in, nothing is sent.
  Reply Run(const Request& request);
  // The same, and logs a failure of `operation` on the item `id`.
  Reply Run(const char* operation, const std::string& id, const Request& request);

  // All of Read after its arguments were checked. `path` is as in Request; look-ups add
  // `time_offset` to the server's times.
  AERROR Download(const std::string& id, std::string path, long long offset, long long length,
                  std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, time_t time_offset = 0);

  // Runs `request` as an upload of the record's size. When that fails halfway, the record gets the
  // id of the stump that it left.
  Reply Store(const std::string& id, Request request, ICacheIO* source, _FS_FILE_V2& record,
              UPLOAD_FLAG flag);

  // The drive's folder and the id: "/data/a", or "/" at the least.
  std::string ServerPath(const std::string& id) const;

  // While the option "verbose" is on, listings are logged as they come and as they are understood.
  void LogListing(const std::string& id, std::string_view text) const;
  void LogListed(const _FS_FILE_V2& record) const;

 private:
  std::atomic<bool> verbose_ = false;

  mutable std::mutex mutex_;  // guards all below
  Settings settings_;
  std::shared_ptr<pool> pool_;
};

// The id with the "/" that begins it.
inline std::string AbsoluteId(const std::string& id) { return id.starts_with('/') ? id : "/" + id; }

inline bool IsRootId(const std::string& id) { return id.find_first_not_of('/') == id.npos; }

// Whether the server gives a missing right as the reason. Not every server gives one.
bool SaysNoRight(const Reply& reply);

// The result of a request that failed: `refusal` where the server won't. Without its last word
// TIMEDOUT has the host look, and try again. That doesn't help where the sign-in is refused
// (AUTH_FAILED, or AUTH_RETRY for now), or another server answers (CERT_INVALID,
// CERT_NEED_CONFIRM).
AERROR Failure(const Reply& reply, AERROR refusal);

// The same for an upload. The message tells what the server said, or why there was no session.
AERROR UploadFailure(const Reply& reply, char** msg);

// The result of an upload that the server has confirmed, and whose file it doesn't have any more.
// Somebody may have deleted it, so it is no success. But the host doesn't send it again: a server
// that prints or books what arrives takes it away, and would do so each time.
AERROR FileIsGone(char** msg);

// Whether the link, which leads to a folder, leads back to one on its own path: whoever copies that
// would never end. `list` gives a folder's items, or false. Where the link's target doesn't tell,
// it is asked only when the path has passed a link of the same name: then the tree shows once more
// in the link before it ends.
bool LeadsBack(const ListedItem& link, const std::string& id,
               const std::function<bool(const std::string& id, std::vector<ListedItem>&)>& list);

// Few failures of these connectors have a message.
inline void ClearMessage(char** msg) {
  if (msg) *msg = nullptr;
}

}  // namespace _FTP
