#include "service/child/mounter.h"

#include "common/control/result_codes.h"
#include "common/log.h"
#include "common/path.h"
#include "common/scope_exit.h"
#include "platform/file_provider.h"
#include "platform/unicode.h"

namespace {

constexpr char kFileProviderDomain[] = "com.orvel.Tessara.ts3svc.fileprovider";
constexpr char kDomainNameWhenAdded[] = "123", kDomainNameWhenRemoved[] = "webdav";

}  // namespace

// A flag of the wrong kind throws: "read_only": "true" must not give a drive that can be written.
MOUNTTYPE ComposeMountType(const JsonObject& mount_info) {
  MOUNTTYPE type =
      mount_info.TextAt("mount_type") == "local drive" ? MT_LOCAL_DRIVE : MT_NETWORK_DRIVE;
  for (const MountFlag& option : kMountFlags) {
    if (!*option.member) continue;
    const JsonObject value = mount_info[option.member];
    const bool is_set = option.is_number ? static_cast<int>(value) == 1 : static_cast<bool>(value);
    if (is_set) type |= option.flag;
  }
  return type;
}

CMounter::CMounter(const JsonObject& drive, const EventSender& send)
    : drive_(drive.Copy()),
      mount_point_(drive.TextAt("mount_info/osx_mount_path")),
      volume_name_(drive.TextAt("mount_info/name")),
      uses_file_provider_(drive.BoolAt("mount_info/use_fileprovider")),
      host_(drive, send, ConnectorHost::Use::kMount),
      events_(ShareRefObject(new FSEvent(volume_name_, send))) {}

int CMounter::TryMount() {
  TS_LOG(DEBUG, kLogService, "%s drive (%s), label (%s)", __func__, mount_point_.c_str(),
         volume_name_.c_str());
  if (const int result = host_.GetProtocol(); result != ret_code::kSuccess) return result;
  if (uses_file_provider_) return AddFileProviderDomain();
  const std::string remote_root = RemoteRoot();
  if (const int result = EmptyMount(); result != ret_code::kSuccess) return result;
  mounted_ = true;
  return AddProtocol(remote_root);
}

std::string CMounter::RemoteRoot() {
  const std::string chosen = drive_["mount_info"]["remote_root"];
  return chosen.empty() || chosen == "/" ? host_.GetRootID().value_or(chosen) : chosen;
}

int CMounter::AddFileProviderDomain() {
  TS_LOG(ERROR, kLogService, "%s AddDomain %s %s", "TryMount", kFileProviderDomain,
         kDomainNameWhenAdded);
  const std::error_code error = platform::AddDomain(kFileProviderDomain, kDomainNameWhenAdded);
  TS_LOG(ERROR, kLogService, "%s AddDomain returned %d", "TryMount", error.value());
  return error ? ret_code::kMountFailed : ret_code::kSuccess;
}

int CMounter::EmptyMount() {
  const auto mount_info = drive_.Find("mount_info");
  if (!mount_info || mount_point_.empty()) {
    TS_LOG(ERROR, kLogService, "%s There is no mount info.", __func__);
    return ret_code::kBadArgument;
  }
  const MOUNTTYPE type = ComposeMountType(*mount_info);
  if ((type & MT_USE_DATABASE) && !drive_.Find("cache_info/dbpath")) {
    TS_LOG(ERROR, kLogService, "%s There is no dbpath info.", __func__);
    return ret_code::kBadArgument;
  }
  TS_LOG(DEBUG, kLogService, "%s prevent uploading hwp temp files: %d", __func__,
         (type & MT_PREVENT_HWP_TEMP) != 0);
  TS_LOG(DEBUG, kLogService, "%s allow uploading of *.tmp files: %d", __func__,
         (type & MT_ALLOW_UPLOAD_TMP) != 0);

  IFileSystem_V2* file_system = nullptr;
  const AERROR result =
      Mount(mount_point_.c_str(), volume_name_.c_str(), type, &file_system, nullptr,
            mount_info->TextAt("pc_username").c_str(), mount_info->TextAt("icon_path").c_str(),
            mount_info->TextAt("sid").c_str());
  if (result == AERROR::SUCCESS) {
    file_system_ = file_system;
    return ret_code::kSuccess;
  }
  TS_LOG(ERROR, kLogService, "%s Mount Failed %d:%s:%s", __func__, result, mount_point_.c_str(),
         volume_name_.c_str());
  const bool in_use = result == AERROR::FS_ALREADY_MOUNTED || result == AERROR::FS_INVALID_LETTER;
  return in_use ? ret_code::kAlreadyMounted : ret_code::kMountFailed;
}

int CMounter::AddProtocol(const std::string& remote_root) {
  AERROR result = file_system_->SetFSEvent(events_);
  if (result == AERROR::SUCCESS) {
    result = file_system_->AddProtocol(host_.connector(), remote_root.c_str());
  }
  if (result == AERROR::SUCCESS) {
    file_system_->ListAhead();
    return ret_code::kSuccess;
  }
  // A volume without its storage would look like an empty drive.
  TS_LOG(ERROR, kLogService, "%s failed: %s(%d)", __func__, GetAERRORA(result), result);
  TryUnmount(true);
  return ret_code::kMountFailed;
}

AERROR CMounter::TryUnmount(bool force) {
  return TakeOff([force](const char* mount_point) { return Unmount(mount_point, force); });
}

AERROR CMounter::TakeOff(const std::function<AERROR(const char* mount_point)>& unmount) {
  events_->SetUnmounting(true);
  const ScopeExit report_ejects_again([this] { events_->SetUnmounting(false); });
  if (uses_file_provider_) {
    TS_LOG(ERROR, kLogService, "%s RemoveDomain %s %s", __func__, kFileProviderDomain,
           kDomainNameWhenRemoved);
    const auto error = platform::RemoveDomain(kFileProviderDomain, kDomainNameWhenRemoved);
    TS_LOG(ERROR, kLogService, "%s RemoveDomain returned %d", __func__, error.value());
  } else if (mounted_) {
    const AERROR result = unmount(mount_point_.c_str());
    if (result != AERROR::SUCCESS && result != AERROR::FS_INVALID_LETTER) return result;
  }
  file_system_ = nullptr;
  mounted_ = false;
  return AERROR::SUCCESS;
}

IFileSystem_V2* CMounter::LiveFileSystem() const {
  return events_->VolumeIsGone() ? nullptr : file_system_;
}

template <class Request>
AERROR CMounter::OnFileSystem(const Request& request) const {
  IFileSystem_V2* file_system = LiveFileSystem();
  return file_system ? request(*file_system) : AERROR::FAILED;
}

// The two texts may differ in how they write accents, and then also in length.
template <class Request>
AERROR CMounter::OnPath(const std::string& path, const Request& request) const {
  const auto inside = PathBelow(unicodeNFC(mount_point_), unicodeNFC(path));
  if (!inside) return AERROR::FAILED;
  return OnFileSystem([&](IFileSystem_V2& drive) {
    return request(drive, inside->empty() ? "/" : inside->c_str());
  });
}

AERROR CMounter::SetLogLevel(LOGLEVEL level) {
  if (!LiveFileSystem()) return AERROR::FAILED;
  return host_.SetOpt("verbose", level == LOGLEVEL::VERBOSE ? "on" : "off");
}

AERROR CMounter::UpdateProtocolInfo(const JsonObject& protocol_info) {
  const std::string pid = protocol_info["pid"];
  const AERROR result = OnFileSystem([&](IFileSystem_V2& drive) {
    return drive.UpdateProtocolInfo(pid.c_str(), protocol_info.ToText().c_str());
  });
  // That is the file system's answer when it has passed the tokens on.
  if (result != AERROR::NOT_SUPPORTED && result != AERROR::SUCCESS) return AERROR::FAILED;
  manager().UpdateTokens(protocol_info);
  return AERROR::SUCCESS;
}

AERROR CMounter::UploadAPICommand(const JsonObject& data) {
  const std::string command = data["cmd"], id = data["id"], target = data["target_path"];
  return OnFileSystem([&](IFileSystem_V2& drive) {
    if (command == "cancel") return drive.UploadCacheCancel(id.c_str());
    if (command == "retry") return drive.UploadCacheRetry(id.c_str());
    if (command != "save_as" || target.empty()) return AERROR::FAILED;
    return drive.UploadCacheSave(id.c_str(), target.c_str());
  });
}

AERROR CMounter::CheckExistPath(const std::string& path) {
  return OnPath(path,
                [](IFileSystem_V2& drive, const char* inside) { return drive.ExistsPath(inside); });
}

AERROR CMounter::RefreshPath(const std::string& path) {
  return OnPath(path, [](IFileSystem_V2& drive, const char* inside) {
    drive.RefreshFolder(inside);
    return AERROR::SUCCESS;
  });
}

std::string CMounter::GetFileID(const std::string& path) {
  std::string id;
  const AERROR result = OnPath(
      path, [&](IFileSystem_V2& drive, const char* inside) { return drive.GetFileID(inside, id); });
  return result == AERROR::SUCCESS ? id : "";
}

AERROR CMounter::FileLock(const std::string& path) {
  return OnFileSystem(
      [&](IFileSystem_V2& drive) { return drive.FileLock(path.c_str(), "", true); });
}

AERROR CMounter::FileLocked(const std::string& path, const std::string& operated_by) {
  return OnFileSystem(
      [&](IFileSystem_V2& drive) { return drive.FileLock(path.c_str(), operated_by, false); });
}

AERROR CMounter::FileUnlock(const std::string& path, bool force) {
  return OnFileSystem(
      [&](IFileSystem_V2& drive) { return drive.FileUnlock(path.c_str(), "", true, force); });
}

AERROR CMounter::FileUnlocked(const std::string& path, const std::string& operated_by, bool force) {
  return OnFileSystem([&](IFileSystem_V2& drive) {
    return drive.FileUnlock(path.c_str(), operated_by, false, force);
  });
}

std::string CMounter::GetFileLockListOfLocal() {
  IFileSystem_V2* file_system = LiveFileSystem();
  return file_system ? file_system->GetLockedFileList() : "{}";
}

void CMounter::ClearLockedFile() {
  if (IFileSystem_V2* file_system = LiveFileSystem()) file_system->ClearLockedFileList();
}
