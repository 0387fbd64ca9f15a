#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "connectors/ftpcore/listing_line.h"
#include "connectors/ftpcore/session_connector.h"

namespace _FTP {

// The connector for FTP and FTPS servers. Ids hold the server's own bytes and are never converted;
// only names are, where the server does not use UTF-8. An id or name with a line break would end
// the command that carries it, and gives INVALID_NAME. Uploads write in place.
class FTP : public SessionConnector {
 public:
  // Hosts spell the last type in two ways.
  static constexpr ConnectorInfo kInfo = {.types = "ftp;ftps;ad_ftp;ad_ftps",
                                          .module = "ftp",
                                          .auth_type = kAuthForm,
                                          .features = kFeatureServerTimes | kFeatureStoredPathIds};

  static std::string AuthForm();
  static std::string OptionForm();

  explicit FTP(IProtocolManager* manager);

  // An "ftps" address is tried with TLS on request, and with TLS from the first byte.
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;
  // Wants room for a terminating zero, writes none, and sets `len` only when there is too little.
  AERROR GetUserInfo(char* buf, int* len) override;
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;
  AERROR SetQuota(unsigned long long total, unsigned long long used) override;
  AERROR GetChanges(IFileChanges*, char**) override { return AERROR::SUCCESS; }

  // listing.cpp. A symbolic link shows as what it leads to, or as an empty file.
  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* record, char** msg) override;

  // operations.cpp
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override;
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override;

 private:
  enum class ListAll { kUntried, kWorks, kRefused };

  AERROR SignInEitherWay();
  void OnOptionField(const std::string& name, JsonObject& entry) override;

  // As commands name an item: from the folder in which a session starts. Empty for that folder. May
  // throw TIMEDOUT.
  std::string CommandPath(const std::string& id) const;
  // For Request::path.
  std::string ItemPath(const std::string& id) const { return "/" + CommandPath(id); }
  bool CanSend(const std::string& id) const;
  // The id of a new item, with its name in the server's character set.
  std::optional<std::string> NewId(const std::string& folder, const std::string& name) const;
  std::string NameForHost(const std::string& listed_name) const;
  bool ServerUsesUtf8() const;

  // The folder's items, with the times as listed. Fails unless they are all of them.
  Reply read_dir(const std::string& id, std::vector<ListedItem>& items);
  Reply ListWithHidden(const std::string& path, std::vector<ListedItem>& items);
  Reply ListWith(const std::string& command, const std::string& path,
                 std::vector<ListedItem>& items);
  // Whether LIST also has "." for every folder that it shows.
  bool ShowsFoldersThemselves();
  // `record` has the item's id. False when the server did not answer what a link leads to.
  bool Describe(const ListedItem& item, _FS_FILE_V2& record);
  bool ResolveLink(const ListedItem& link, _FS_FILE_V2& record);
  // Whether the item is a folder on its own path. Some servers don't tell a link from its target.
  bool IsOnItsPath(const ListedItem& item, const std::string& id);
  // Puts the mark of the folder with this id, which is a link, in the place of the link's. False as
  // above.
  bool FindTargetsMark(const std::string& id, std::string& mark);
  bool IsLink(const std::string& id);
  // SUCCESS when the folder can be entered, FILE_NOT_FOUND when the server refuses that.
  AERROR ProbeAsFolder(const std::string& id);
  AERROR GetFileInfoUsingGetFileList(const std::string& id, _FS_FILE_V2& record);
  AERROR ftp_get_info(const std::string& id, _FS_FILE_V2& record);
  AERROR FindListed(const std::string& id, _FS_FILE_V2& record);
  AERROR MeasureHidden(const std::string& id, _FS_FILE_V2& record);
  AERROR TakeListedTime(const std::string& id, _FS_FILE_V2& record);

  // ALREADY_EXISTS when the server has a file of the new id, and it isn't the one to be renamed.
  AERROR CheckNewName(const std::string& from, const std::string& to);
  AERROR DeleteWith(const std::string& command, const _FS_FILE_V2* record, char** msg);
  AERROR DescribeChanged(const std::string& id, _FS_FILE_V2& record);

  // clock_offset.cpp. Finds `tz_offset_` by writing a file and comparing its two times.
  void CheckTimezoneGap();

  std::atomic<unsigned long long> quota_used_ = 1;
  std::atomic<ListAll> list_all_ = ListAll::kUntried;          // "LIST -a"
  std::atomic<std::optional<bool>> shows_folders_themselves_;  // so far
  std::atomic<bool> vxworks_listing_ = false;
  std::atomic<bool> links_have_their_targets_marks_ = false;  // as far as is known
  std::mutex marks_mutex_;
  std::map<std::string, std::string> marks_;  // of the folders that have been listed, by their ids
  std::atomic<time_t> tz_offset_ = 0;         // how far LIST is ahead of the true time
  std::atomic<time_t> manual_offset_ = 0;     // what the user wants added to listed times
};

}  // namespace _FTP
