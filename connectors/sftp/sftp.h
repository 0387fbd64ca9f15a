#pragma once

#include <atomic>
#include <initializer_list>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "connectors/ftpcore/listing_line.h"
#include "connectors/ftpcore/session_connector.h"
#include "connectors/sftp/server_clock.h"

namespace _SFTP {

// The connector for SFTP servers. Listings tell times to the minute or the day, GetFileInfo and
// Upload a file's to the second; a move leaves the record's as they are. Uploads write in place.
class SFTP : public _FTP::SessionConnector {
 public:
  static constexpr unsigned long long kReservedFeature = 0x1;  // no host reads it
  static constexpr ConnectorInfo kInfo = {.types = "sftp",
                                          .module = "sftp",
                                          .auth_type = kAuthForm,
                                          .features = kReservedFeature | kFeatureTrueTimes |
                                                      kFeatureServerTimes | kFeatureStoredPathIds,
                                          .root_id = "/"};

  static std::string AuthForm();
  static std::string OptionForm();

  explicit SFTP(IProtocolManager* manager);

  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;
  AERROR GetUserInfo(char* buf, int* len) override;
  AERROR GetIdentifier(char*, int*) override { return AERROR::NOT_SUPPORTED; }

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
  // The permissions that the user wants for new files, or for new folders.
  struct NewMode {
    std::atomic<bool> wanted = false;
    std::atomic<long> mode = 0;

    void ApplyTo(long& request_mode) const;
  };

  void OnOptionField(const std::string& name, JsonObject& entry) override;
  AERROR UnreadableOptionsResult() const override { return AERROR::FAILED; }

  // For Request::path.
  std::string ItemPath(const std::string& id) const;
  std::string FolderPath(const std::string& id) const;
  // The request for one of libcurl's SFTP commands on these items.
  _FTP::Request Command(const char* word, std::initializer_list<std::string> ids) const;

  // Adds to the rename `request` what lets a file that replaces another have that one's mode.
  void CarryModeOver(const std::string& id, const std::string& target, _FTP::Request& request);
  std::optional<int> ModeOfReplaced(const std::string& id);
  void ForgetModeOfReplaced(const std::string& id);

  // All entries, mostly with "." and ".." among them.
  _FTP::Reply read_dir(const std::string& id, std::vector<_FTP::ListedItem>& items);
  // Puts `items` right, some of which the server has told in a way of its own.
  _FTP::Reply ReadNames(const std::string& id, std::vector<_FTP::ListedItem>& items);
  // Asks for what a listing has only named. False as below.
  bool LookUpUnread(_FS_FILE_V2& record);
  // False when the server did not answer: an empty file would be a guess.
  bool resolve_link(const _FTP::ListedItem& link, _FS_FILE_V2& record);
  // Whether a listing has shown this folder as an empty file, since it is a link back.
  bool IsLinkBack(const std::string& id);
  // The item's entry in a new listing of its folder.
  std::optional<_FTP::ListedItem> FindListed(const std::string& id);
  std::optional<time_t> AskTime(const std::string& path);  // as in Request
  _FTP::Reply ProbeAsFile(const std::string& id);
  _FTP::Reply ProbeAsFolder(const std::string& id);
  // Finds the time of a file whose upload has just ended. Fails where that is no longer there:
  // TIMEDOUT when another has its name, else FILE_NOT_FOUND.
  AERROR FindStoredTime(const std::string& id, long long size, time_t began, time_t& time);

  std::atomic<bool> system_root_ = false;  // otherwise paths begin in the user's home
  NewMode file_mode_;
  NewMode folder_mode_;
  std::mutex modes_mutex_;
  std::map<std::string, int> modes_of_replaced_;  // by the id that the file had
  std::mutex links_back_mutex_;
  std::set<std::string> links_back_;
  ServerClock clock_;
  std::atomic<unsigned> uploads_ = 0;
  std::atomic<bool> clocks_differ_ = false;
  std::atomic<time_t> time_asked_at_ = 0;
};

}  // namespace _SFTP
