#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "connectors/microsoft365/drive_api.h"

namespace microsoft365 {

// What OneDrive is in both generations of its API. An id is the service's own for an item in the
// user's drive, "drive/item" for one in somebody else's, or one of the three below.
//
// What others share is also shown by an entry of its own: one that the user has added to "My
// files", or one of the list of shared items. The id is then "drive/item/entry", where `entry` is
// the id of the former, or kShared. The content is the item's; the name and the place are the
// entry's, and change for nobody else.
class OneDriveBase : public DriveApi {
 public:
  static constexpr char kRoot[] = "root";  // of the user's drive
  static constexpr char kVirtualRoot[] = "virtual_root";
  static constexpr char kShared[] = "shared";

  using DriveApi::DriveApi;

  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override;
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override;
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR Delete(_FS_FILE_V2* record, char** msg) override;
  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override;

 protected:
  struct RemoteId {
    std::string drive;
    std::string item;
    std::string entry;  // empty for the item itself
  };
  // Nothing for an id of any other form.
  static std::optional<RemoteId> SplitRemoteId(const char* id);

  // The address of the user's drive, and the one below which all drives are found.
  virtual std::string OwnDriveUrl() const = 0;
  virtual std::string DrivesUrl() const = 0;

  // The account's `root_id` is the id of the user's drive.
  AERROR FetchAccount(Account& account, bool first) override;
  std::optional<std::string> GetUrl(const char* id) const override;
  void FillData(const char* context, const JsonObject& item, _FS_FILE_V2* out) const override;
  std::string ShownParentOf(const char* context, const JsonObject& item) override;
  AERROR CheckTakesItems(const char* folder) const override;
  Place PlaceOf(const char* id) override;

  AERROR ListItems(const char* name, std::string url, const char* context, IFileList& sink);
  // The service's own id for kRoot, which is asked for once; empty while it cannot be had.
  std::string RealRootId();
  // The id by which the host knows what the service calls `id`.
  std::string ShownAs(const std::string& id) const;

 private:
  // Has `change` made to what gives the item `id` its name and place.
  static AERROR AtEntry(const char* id, const std::function<AERROR(const char* entry)>& change);

  mutable std::mutex mutex_;  // guards these two
  std::string real_root_id_;
  mutable std::map<std::string, std::string> shown_as_;  // where the two ids differ
};

}  // namespace microsoft365
