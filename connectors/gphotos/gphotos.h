#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

#include "connectors/common/background_listing.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/oauth_service.h"
#include "connectors/common/true_sizes.h"
#include "connectors/gphotos/records.h"

namespace GOOGLEPHOTO {

using GooglePhotoExponentialBackoff = BusyBackoff;

// Google Photos, through its Library API: albums are folders, photos and videos files (records.h
// has the ids). The service lets us add and read, and rename albums; nothing can be moved, replaced
// or deleted.
class GooglePhoto : public OAuthService {
 public:
  static constexpr unsigned long long kReservedFeatures = 0x60000;  // no host reads them
  static constexpr ConnectorInfo kInfo = {
      .types = "google_photo",
      .module = "googlephoto",
      .auth_type = kAuthOAuth2,
      .features = kReservedFeatures | kFeatureTrueTimes | kFeatureServerTimes |
                  kFeatureReportsChanges | kFeatureAsyncListing,
  };
  static std::string OptionForm();

  explicit GooglePhoto(IProtocolManager* manager)
      : OAuthService(manager, kInfo, StoredTokens::kAccess) {}

  AERROR GetRootID(char* buf, int* len) override;
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override {
    return Connector::GetQuota(total, used);
  }
  // The sink gets the records of background listings. The service tells of no changes, so every
  // folder is one that hosts list again.
  AERROR SetChangesCallback(IFileChanges* sink) override;

  // NOT_SUPPORTED would have `mv` copy the photo, and then it couldn't delete the first.
  AERROR Move(const char*, const char*, _FS_FILE_V2*, char**) override {
    return AERROR::ACCESS_DENIED;
  }
  AERROR Delete(_FS_FILE_V2*, char**) override { return AERROR::NOT_SUPPORTED; }

  // listing.cpp
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;

  // albums.cpp. Albums have no parents: a folder made anywhere becomes one.
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;

  // transfer.cpp
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 private:
  // Every library gets an album of this title.
  static constexpr char kProductAlbum[] = "Tessara";

  AERROR Ask(const char* name, const RequestBuilder& builder, const StatusHandlers& classes = {},
             StatusHandlers exact = {}, TransportErrors transport = {}) {
    return Query<GooglePhotoExponentialBackoff>(name, builder, classes, std::move(exact),
                                                std::move(transport));
  }
  // Writes "GooglePhoto WHAT" and the service's answer to the log.
  static StatusHandler Refusal(const char* what, AERROR result);

  const RefusalTable* refusals() const override;
  AERROR FetchAccount(Account& account, bool first) override;
  void OnSignIn(const JsonObject& sign_in) override { LogClientId(sign_in); }
  void OnOption(const std::string& key, const std::string& value) override;
  void JoinThreads() override { background_.Join(); }

  // For builders: a signed GET that asks for JSON.
  _CURLRTN GetJson(CURLImpl& curl, std::string url) const;
  std::string UrlOf(const char* collection, const std::string& id) const;

  AERROR List(const std::string& folder, IFileList& sink);
  _CURLRTN AskForPage(CURLImpl& curl, const std::string& folder, const std::string& token) const;
  void Describe(const JsonObject& item, bool listed, _FS_FILE_V2* out);
  std::optional<long long> GetFileSize(const std::string& url);

  std::optional<_FS_FILE_V2> ProductAlbumSince(int made_before);

  AERROR UploadBytes(const std::string& name, _UPLOADCTX& content, std::string& token);
  AERROR CreateMediaItem(const std::string& album, const std::string& token, _FS_FILE_V2* record,
                         char** msg);

  const std::string api_ = Endpoint("photos", "https://photoslibrary.googleapis.com") + "/v1/";
  const _FS_FILE_V2 root_folders_[2] = {UnreportedFolder(kAlbums, "Albums"),
                                        UnreportedFolder(kMediaItems, "Photos")};

  std::mutex product_album_mutex_;  // held while one is made, and by nothing else
  _FS_FILE_V2 product_album_;       // the last one made
  std::atomic<int> product_albums_made_ = 0;
  // Of media items, for listings: asking for each would take minutes. An edit in the service's own
  // app changes the size and nothing else that it tells, so a look-up always asks.
  TrueSizes sizes_;
  BackgroundListing background_;
};

}  // namespace GOOGLEPHOTO
