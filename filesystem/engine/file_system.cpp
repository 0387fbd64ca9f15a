// The drive as a whole: its names, features and connectors.
#include "filesystem/engine/file_system.h"

#include <unistd.h>

#include <algorithm>

#include "cache/cache.h"
#include "common/closed_folder.h"
#include "common/json_object.h"
#include "common/places.h"
#include "common/protocol_call.h"
#include "common/rfc3339.h"
#include "common/text_result.h"
#include "filesystem/base/bindings.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/base/name_filter.h"
#include "filesystem/engine/operation_log.h"
#include "filesystem/serverops/server_clock.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/serverops/taken_names.h"
#include "filesystem/tree/file.h"
#include "filesystem/tree/tree_context.h"

namespace {

std::string SettingsPath(const std::string& mount_path) {
  const std::string path = GetTsfsIniPath();
  TS_LOG(MESSAGE, kLogFileSystem, "tsfs.ini path for %s: %s (%s)", mount_path.c_str(), path.c_str(),
         access(path.c_str(), R_OK) == 0 ? "readable" : "not readable - defaults");
  return path;
}

std::shared_ptr<IFSFilter> FilterFor(FS_FEATURE features) {
  auto filter = std::make_shared<DefaultFilter>(features & FF_REALTIME_UPLOAD,
                                                features & FF_ALLOW_UPLOAD_TMP);
  if (features & FF_PREVENT_OFFICE_TEMP) filter->AddPattern("~$*");
  if (features & FF_PREVENT_HWP_TEMP) {
    filter->AddPattern("*.$$$");
    filter->AddPattern("*.BAK");
  }
  return filter;
}

// A connector that has no word on its root gives an empty id.
bool AskRootId(IProtocol_V2& connector, std::string* id) {
  const AERROR result = CallProtocol(connector, nullptr, [&](char**) {
    return ReceiveText([&](char* buf, int* len) { return connector.GetRootID(buf, len); }, id);
  });
  return result == AERROR::SUCCESS || result == AERROR::NOT_SUPPORTED;
}

}  // namespace

_FS_FILE_V2 FileSystem::NewItem(unsigned attributes, bool local_times) {
  const time_t now = time(nullptr);
  _FS_FILE_V2 item;
  item.attr = attributes;
  item.ctime = item.atime = item.mtime =
      local_times ? AdjustOffsetForServerTime(now) : TimeToRFC3339(now);
  return item;
}

FileSystem::FileSystem(std::string volume_name, std::string mount_path, FS_FEATURE features,
                       int default_upload_retry_count)
    : mount_point_(std::move(mount_path)),
      features_(features),
      config_(SettingsPath(mount_point_), default_upload_retry_count),
      volume_name_(std::move(volume_name)),
      filter_(FilterFor(features)),
      protocols_(std::make_shared<Protocols>()) {}

FileSystem::~FileSystem() { Destroy(); }

AERROR FileSystem::SetFSName(const char* name) {
  if (!name) return AERROR::INVALID_PARAMETER;
  std::lock_guard lock(mutex_);
  TS_LOG(MESSAGE, kLogFileSystem, "Set filesystem name for %s, from %s to %s", mount_point_.c_str(),
         name_.c_str(), name);
  name_ = name;
  return AERROR::SUCCESS;
}

AERROR FileSystem::SetVolName(const char* name) {
  if (!name) return AERROR::INVALID_PARAMETER;
  std::lock_guard lock(mutex_);
  TS_LOG(MESSAGE, kLogFileSystem, "Set volume name for %s, from %s to %s", mount_point_.c_str(),
         volume_name_.c_str(), name);
  volume_name_ = name;
  return AERROR::SUCCESS;
}

std::string FileSystem::GetVolumeLabel() {
  std::lock_guard lock(mutex_);
  return volume_name_;
}

AERROR FileSystem::SetFSFilter(std::shared_ptr<IFSFilter> filter) {
  std::lock_guard lock(mutex_);
  filter_.swap(filter);
  return AERROR::SUCCESS;
}

std::shared_ptr<IFSFilter> FileSystem::GetFSFilter() {
  std::lock_guard lock(mutex_);
  return filter_;
}

AERROR FileSystem::SetFeature(FS_FEATURE bits) {
  features_ |= bits;
  return AERROR::SUCCESS;
}

AERROR FileSystem::RemoveFeature(FS_FEATURE bits) {
  features_ &= ~bits;
  return AERROR::SUCCESS;
}

AERROR FileSystem::SetFSEvent(std::shared_ptr<IFSEvent> sink) {
  if (std::shared_lock lock(g_cache_lock); g_cache_system) {
    g_cache_system->SetFSEventInformation(sink, GetVolumeLabel());
  }
  std::lock_guard lock(mutex_);
  event_sink_.swap(sink);
  return AERROR::SUCCESS;
}

std::shared_ptr<IFSEvent> FileSystem::GetFSEvent() {
  std::lock_guard lock(mutex_);
  return event_sink_;
}

AERROR FileSystem::SetConfiguration(const char* json) {
  return json ? config_.Parse(json) : AERROR::ACCESS_VIOLATION;
}

std::shared_ptr<const FileSystem::Protocols> FileSystem::GetProtocols() const {
  std::lock_guard lock(mutex_);
  return protocols_;
}

int FileSystem::GetProtocolCount() { return GetProtocols()->size(); }

AERROR FileSystem::GetProtocol(int index, std::shared_ptr<IProtocol_V2>& out) {
  const auto protocols = GetProtocols();
  if (index < 0 || index >= std::ssize(*protocols)) return AERROR::INVALID_PARAMETER;
  out = (*protocols)[index].connector;
  return AERROR::SUCCESS;
}

AERROR FileSystem::AddProtocol(std::shared_ptr<IProtocol_V2> connector, const char* root_id) {
  if (!connector) return AERROR::INVALID_PARAMETER;
  std::lock_guard registering(registration_mutex_);
  if (going_away_) return AERROR::DEVICE_NOT_READY;
  const std::string name = connector->GetPID();
  auto protocols = std::make_shared<Protocols>(*GetProtocols());
  if (std::ranges::count(*protocols, name, &_FS_PROTOCOL::name)) {
    return AERROR::FS_ALREADY_AUTHORIZED;
  }

  ServerReturn::Instance().Forget(*connector);
  ForgetServerTime(*connector);
  ServerPlaces::Instance().Forget(*connector);
  TakenNames::Instance().Forget(*connector);
  const ServerTraits server = ServerTraits::Of(*connector);
  _FS_FILE_V2 root = NewItem(kAttrFolder | kAttrRoot, server.has_wall_clock_times);
  std::string top_id;
  if (!AskRootId(*connector, &top_id) && !root_id) return AERROR::ACCESS_DENIED;
  root.id = root_id ? root_id : top_id;
  if (root.id == top_id && connector->GetFeature() & kFeatureRootTakesNoFiles) {
    root.attr |= kAttrTakesNoFiles;
  }
  protocols->push_back({name, connector, File::CreateFile(connector, this, this, &root, {})});
  if (server.sends_notices && connector->SetChangesCallback(this) != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogFileSystem, "%s takes no change sink", name.c_str());
  }
  {
    std::lock_guard lock(mutex_);
    protocols_ = protocols;
  }
  protocol_added_.notify_all();
  TS_LOG(MESSAGE, kLogFileSystem, "Add protocol %s to filesystem %s(Total %zu protocol(s))",
         name.c_str(), mount_point_.c_str(), protocols->size());

  negative_cache_.InvalidateChildren("");
  if (INotifier* notifier = notifier_) notifier->ChangeNotify(NE_UPDATEDIR, "");
  quota_monitor_.Start();
  return AERROR::SUCCESS;
}

void FileSystem::ListAhead() {
  for (const auto protocols = GetProtocols(); const _FS_PROTOCOL& protocol : *protocols) {
    protocol.root->tree().list_ahead.ListRoot(*protocol.root);
  }
}

AERROR FileSystem::UpdateProtocolInfo(const char* name, const char* json) {
  if (!name) return AERROR::INVALID_PARAMETER;
  const auto protocols = GetProtocols();
  const auto protocol = std::ranges::find(*protocols, name, &_FS_PROTOCOL::name);
  if (protocol == protocols->end()) return AERROR::PATH_NOT_FOUND;
  try {
    const JsonObject tokens(json);
    // A key file and a password end the refusal of the last ones, and the passphrase is the key's.
    for (const char* key :
         {"access_token", "refresh_token", "passphrase", "key_file", "password"}) {
      if (!tokens.HasObject(key)) continue;
      const std::string token = tokens.GetObject(key);
      const AERROR result = CallProtocol(*protocol->connector, nullptr, [&](char**) {
        return protocol->connector->SetOpt(key, token.c_str());
      });
      if (result != AERROR::SUCCESS) {
        TS_LOG(ERROR, kLogFileSystem, "%s %s => %s", __func__, key, GetAERRORA(result));
      }
    }
  } catch (...) {
    TS_LOG(ERROR, kLogFileSystem, "%s exception", __func__);
  }
  ServerReturn::Instance().AskNow(*protocol->connector);  // It may have refused the last sign-in.
  return AERROR::NOT_SUPPORTED;
}

int FileSystem::Conclude(const char* operation, const std::string& process, AERROR result,
                         const char* path, const std::string& why) const {
  result = FolderRequest::Explain(result);
  LOG_OPERATION(LevelOfResult(result), operation, process, "  => %s : %s%s%s", GetAERRORA(result),
                path, why.empty() ? "" : " -- ", why.c_str());
  return ConvertAERROR(result);
}
