// What the mount service sees of the file system library: its exports and one mounted drive.
//
// The order of a mount's life: FS_BindLogger, FS_Initialize, FS_SetDefaultUploadRetryCount,
// FS_SetUploadKeepPath, FS_KeepLeftovers, the cache and both queues, Mount, then SetFSEvent and
// AddProtocol on the drive; Unmount; the four unbind calls. Nothing that is bound is owned.
#pragma once

#include <memory>
#include <string>

#include "common/aerror.h"
#include "platform/export.h"

struct IAsyncQ;
struct ICache_V2;
struct IFSEvent;
struct IFSFilter;
struct ILog;
struct INotifier;
struct IProtocol_V2;
struct _LUID;

// The flags of one mount; kMountFlags says where most come from.
using MOUNTTYPE = unsigned int;
enum : MOUNTTYPE {
  MT_LOCAL_DRIVE = 0x1,  // Other users may enter, as far as the modes allow.
  MT_NETWORK_DRIVE = 0x2,
  MT_REMOVABLE_DRIVE = 0x4,
  MT_READ_ONLY = 0x10000,    // The kernel refuses every change.
  MT_SYNC_UPLOAD = 0x20000,  // Leaves FF_ASYNC_UPLOAD out.
  MT_REALTIME_UPLOAD = 0x40000,
  MT_NO_DELAYED_LISTING = 0x80000,
  MT_USE_DATABASE = 0x100000,
  MT_REMOVABLE = 0x200000,
  MT_HIDE_DOT_FILES = 0x400000,
  MT_DESKTOP_INI = 0x800000,
  MT_PREVENT_OFFICE_TEMP = 0x20000000,
  MT_PREVENT_HWP_TEMP = 0x40000000,
  MT_ALLOW_UPLOAD_TMP = 0x80000000,
};

// The feature word of a drive.
using FS_FEATURE = unsigned long long;
enum : FS_FEATURE {
  FF_NO_DELAYED_LISTING = 0x20,    // A folder is listed again after `fetchsync`.
  FF_ASYNC_UPLOAD = 0x40,          // Uploads run behind the close.
  FF_MODIFIED_BY_WRITE = 0x80,     // Only a write marks a file modified, no create or truncation.
  FF_REALTIME_UPLOAD = 0x100,      // Handed to the name filter.
  FF_HIDE_DOT_FILES = 0x200,       // Names that begin with a dot get the hidden attribute.
  FF_PREVENT_OFFICE_TEMP = 0x400,  // "~$*" is never uploaded.
  FF_PREVENT_HWP_TEMP = 0x800,     // "*.$$$" and "*.BAK" are never uploaded.
  FF_ALLOW_UPLOAD_TMP = 0x2000,    // "*.tmp" is uploaded like any other file.
  FF_STAMP_WRITE_TIME = 0x4000,    // Each write sets the modification time.
};

// What a drive's record can switch on. A new option is a row here, with its flag and its feature;
// the wizard's switches are in ui/wizard/drive_form_values.h.
struct MountFlag {
  const char* member;  // Of the record's "mount_info"; empty for one that no record sets.
  MOUNTTYPE flag;
  FS_FEATURE feature = 0;
  // What the log says of it at the mount; null for nothing.
  const char* when_set = nullptr;
  const char* when_clear = nullptr;
  bool is_number = false;  // The member is 0 or 1, no truth value.
};

// In the order of the log.
inline constexpr MountFlag kMountFlags[] = {
    {"sync_upload", MT_SYNC_UPLOAD, 0, "Async Upload Off", "Async Upload On", true},
    {"onthefly", MT_REALTIME_UPLOAD, FF_REALTIME_UPLOAD, "Realtime Upload On",
     "Realtime Upload Off", true},
    {"read_only", MT_READ_ONLY, 0, "Readonly", "Readwrite"},
    {"no_delayed_listing", MT_NO_DELAYED_LISTING, FF_NO_DELAYED_LISTING, "No delayed listing",
     "Delayed listing On"},
    {"", MT_REMOVABLE_DRIVE, 0, "Removable drive", "Fixed drive"},
    {"as_hidden", MT_HIDE_DOT_FILES, FF_HIDE_DOT_FILES, "Filename begins with dot, treat as hidden",
     "Filename begins with dot, not treat as hidden"},
    {"prevent_office_temp", MT_PREVENT_OFFICE_TEMP, FF_PREVENT_OFFICE_TEMP,
     "Prevent uploading office temp files", "Allow uploading office temp files"},
    {"prevent_hwp_temp", MT_PREVENT_HWP_TEMP, FF_PREVENT_HWP_TEMP,
     "Prevent uploading hwp temp files", "Allow uploading hwp temp files"},
    {"allow_upload_tmp", MT_ALLOW_UPLOAD_TMP, FF_ALLOW_UPLOAD_TMP, "Allow uploading of *.tmp files",
     "Prevent uploading of *.tmp files"},
    {"use_dbfs", MT_USE_DATABASE},
    {"removable", MT_REMOVABLE},
    {"support_desktop_ini", MT_DESKTOP_INI},
};

// Every operation may be called from any thread. A null text gives INVALID_PARAMETER.
struct IFileSystem_V1 {
  virtual AERROR SetFSName(const char* name) = 0;
  virtual AERROR SetVolName(const char* name) = 0;
  virtual AERROR SetFSFilter(std::shared_ptr<IFSFilter> filter) = 0;
  virtual std::shared_ptr<IFSFilter> GetFSFilter() = 0;
  virtual int GetProtocolCount() = 0;
  virtual AERROR GetProtocol(int index, std::shared_ptr<IProtocol_V2>& out) = 0;
  virtual AERROR SetFeature(FS_FEATURE bits) = 0;
  virtual AERROR RemoveFeature(FS_FEATURE bits) = 0;
  virtual FS_FEATURE GetFeature() = 0;
  // The sink is handed on to the bound cache.
  virtual AERROR SetFSEvent(std::shared_ptr<IFSEvent> sink) = 0;
  virtual std::shared_ptr<IFSEvent> GetFSEvent() = 0;
  // Replaces the settings that the member "fs" of `json` names. ACCESS_VIOLATION for null,
  // JSON_PARSE_FAILED for a text that can't be read.
  virtual AERROR SetConfiguration(const char* json) = 0;
  virtual INotifier* GetNotifier() = 0;

 protected:
  ~IFileSystem_V1() = default;
};

// One mounted drive. It belongs to its mount and lives until Unmount has been called for that, also
// when the system has ejected the volume before. Paths are paths on the drive, in any case.
struct IFileSystem_V2 : IFileSystem_V1 {
  // Shows the connector's storage from `root_id` down (null: from the connector's own root).
  // FS_ALREADY_AUTHORIZED when a connector of that pid is registered.
  virtual AERROR AddProtocol(std::shared_ptr<IProtocol_V2> connector, const char* root_id) = 0;
  // Lists the root in the background, so that the first program to look has no wait.
  virtual void ListAhead() = 0;
  // Passes the tokens and the "password" of `json` on to the connector whose pid is `name`.
  // PATH_NOT_FOUND without such a connector, else always NOT_SUPPORTED.
  virtual AERROR UpdateProtocolInfo(const char* name, const char* json) = 0;

  // What the user may do about a failed upload. Save and retry tell their outcome by events.
  // Both are CACHE_NOT_OPENED for a file without an unsent change; a `target` that is not absolute,
  // or lies on this drive, is INVALID_PARAMETER.
  virtual AERROR UploadCacheSave(const char* path, const char* target) = 0;
  virtual AERROR UploadCacheRetry(const char* path) = 0;
  virtual AERROR UploadCacheCancel(const char* path) = 0;
  // Uploads that are queued or running.
  virtual int CountUploadings() = 0;

  // Lists the folder again, in the background.
  virtual void RefreshFolder(const char* path) = 0;
  // SUCCESS or PATH_NOT_FOUND, after a fresh listing of the folder that holds the path.
  virtual AERROR ExistsPath(const char* path) = 0;
  virtual AERROR GetFileID(const char* path, std::string& id) = 0;

  // The team's file locks, as the mount service learns of them.
  virtual AERROR FileLock(const char* path, std::string operated_by, bool by_self) = 0;
  // FILE_NOT_FOUND when not locked; ACCESS_DENIED for another holder's lock without `force`.
  virtual AERROR FileUnlock(const char* path, std::string operated_by, bool by_self,
                            bool force) = 0;
  // {"files": [{"by_self", "operated_by", "path"}] or null, "number_of_files": n}
  virtual std::string GetLockedFileList() = 0;
  virtual void ClearLockedFileList() = 0;

 protected:
  ~IFileSystem_V2() = default;
};

// The only kind of logger that FS_BindLogger binds.
inline constexpr int kFileSystemLoggerKind = 1;

// Each answers whether the pointer is not null; a null pointer changes nothing.
TS_EXPORT bool FS_BindLogger(int kind, ILog* log);
TS_EXPORT bool FS_BindCache(ICache_V2* cache);
TS_EXPORT bool FS_BindDataAsyncQ(IAsyncQ* queue);
TS_EXPORT bool FS_BindMetaAsyncQ(IAsyncQ* queue);
TS_EXPORT void FS_UnbindLogger();
TS_EXPORT void FS_UnbindCache();
TS_EXPORT void FS_UnbindDataAsyncQ();
TS_EXPORT void FS_UnbindMetaAsyncQ();

// Mount and Unmount answer FS_INITIALIZE_FIRST until this has been given a name.
TS_EXPORT AERROR FS_Initialize(const char* product_name);
// For drives mounted afterwards; `upload_retry_count` of tsfs.ini still wins.
TS_EXPORT void FS_SetDefaultUploadRetryCount(int count);
// Where files that could not be uploaded are kept at an unmount; an empty root keeps none.
TS_EXPORT void FS_SetUploadKeepPath(const char* keep_root, const char* drive_name);

// Brings what an earlier process of this drive left unsent in `<cache_folder>/unsent` to the keep
// folder, and makes that the place where this mount records its own unsent files. Call it after
// FS_SetUploadKeepPath and before the cache folder is emptied (of all but "unsent"). Answers the
// number of files kept at once; those that need a real copy follow behind Mount. After the unmount,
// once the cache is released, it keeps what a full disk had no room for a copy of.
TS_EXPORT int FS_KeepLeftovers(const char* cache_folder);

// Mounts an empty drive; AddProtocol fills it. The meta queue must be bound. `luid`, `user_name`
// and `reserved` are not used. FS_MOUNT_ERROR, or FS_ALREADY_MOUNTED with that drive in `out`
// (null when the volume there is another process's).
TS_EXPORT AERROR Mount(const char* mount_path, const char* volume_name, MOUNTTYPE type,
                       IFileSystem_V2** out, _LUID* luid, const char* user_name,
                       const char* icon_path, const char* reserved);

// Forces the volume off and returns when the drive is gone and both queues are stopped. While
// uploads are outstanding: FS_UNMOUNT_EXIST_UPLOADING, or, with `cancel_uploads`, their files go
// to the keep folder. FS_INVALID_LETTER when the path is not mounted; after an eject by the system
// that answer comes only when the drive is gone, so the bindings may then be released.
TS_EXPORT AERROR Unmount(const char* mount_path, bool cancel_uploads);
// The same for the end of the user's session, which can't be refused: for up to four minutes,
// uploads go on that the server takes. The rest goes to the keep folder.
TS_EXPORT AERROR FS_FinishUploadsAndUnmount(const char* mount_path);

TS_EXPORT IFileSystem_V2* FS_GetFileSystemImpl(const char* mount_path);
// While held, no queued upload is started. Answers the previous value.
TS_EXPORT bool TSFSSetPickHoldForTest(int hold);
