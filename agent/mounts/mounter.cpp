#include "agent/mounts/mounter.h"

#include <algorithm>
#include <thread>

#include "agent/base/events.h"
#include "agent/base/log.h"
#include "agent/mounts/mount_request.h"
#include "agent/mounts/mount_table.h"
#include "agent/settings/settings.h"
#include "agent/store/account_list.h"
#include "agent/store/drive_store.h"
#include "common/control/agent_codes.h"
#include "common/control/result_codes.h"
#include "common/control/serving.h"
#include "common/guarded.h"
#include "common/json_of.h"
#include "common/scope_exit.h"

namespace agent {
namespace {

using namespace std::chrono_literals;

constexpr int kAutoConnectAtSignIn = 2;
constexpr int kRestoreTries = 3;
constexpr auto kPauseBetweenRestores = 5s;
constexpr auto kTimeForUploads = 120s;
constexpr auto kPauseBetweenUnmounts = 1s;

bool HasOneTimeValues(JsonObject record) { return !TakeOneTimeValues(record).GetKeys().empty(); }

bool MountsAtStart(const Drive& drive, const UserInfo& user) {
  const bool is_member = user.multi_user && !user.is_team_maintainer;
  return drive.record.NumberAt("mount_info/auto_connect") == kAutoConnectAtSignIn &&
         !NeedsTypedPassword(drive.record) && !(is_member && LacksMembersSetUp(drive.record));
}

}  // namespace

Mounter::Mounter(const AccountList& accounts, DriveStore& store, const Settings& settings,
                 MountTable& table)
    : accounts_(accounts), store_(store), settings_(settings), table_(table) {}

mount_service::Reply Mounter::Connect(const Account& account, const Drive& drive,
                                      const std::string& path, const JsonObject& typed,
                                      std::optional<int> plan) {
  if (!IsMountPath(path)) return {agent_code::kFailed};
  const bool one_time = !typed.GetKeys().empty() || HasOneTimeValues(drive.record);
  const Mount mount{drive.id, account.token, drive.Name(), path, one_time};
  if (const int refusal = table_.BeginMount(mount, drive.MountId(), plan)) return {refusal};
  bool mounted = false;
  const ScopeExit end([&] { table_.End(drive.id, mounted); });
  const mount_service::Reply reply = Send(account, drive, mount, typed);
  mounted = reply.code == ret_code::kSuccess;
  return reply;
}

mount_service::Reply Mounter::Send(const Account& account, const Drive& drive, const Mount& mount,
                                   const JsonObject& typed) {
  Drive as_mounted = drive;
  as_mounted.id = mount.id;  // A restored mount goes on under its old id.
  const JsonObject request =
      BuildMountRequest(account, as_mounted, mount.path, settings_.Get(), typed);
  store_.Note(account.Email(), [&](Drives& drives) {
    Drive* stored = FindDrive(drives, drive.id);
    if (!stored) return;
    TakeOneTimeValues(stored->record);
    if (mount.id == drive.id) stored->mount_id.clear();
  });
  const mount_service::Reply reply = mount_service::Send(request, mount_service::kNoLimit);
  TS_LOG(MESSAGE, kLogAgent, "Mounting drive %s gave %d", drive.id.c_str(), reply.code);
  return reply;
}

int Mounter::Disconnect(const Account& account, const Drive& drive, const std::string& path,
                        bool force) {
  const auto held = table_.Find(account.token, drive.MountId());
  // A service that was only slow to answer still has the mount that waits for it.
  const bool waited = held && held->phase == Mount::Phase::kAwaitingService;
  const auto own_code = Unmount(account.token, drive.MountId(), force);
  if (own_code && !(waited && *own_code == agent_code::kSuccess)) return *own_code;
  const auto live = mount_service::ListMounts();
  if (!live) return waited ? agent_code::kSuccess : ret_code::kNoAnswer;
  const auto is_there = [&](const mount_service::LiveMount& mount) {
    return mount.path == path && mount.owner_tag == OwnerTag(account.token);
  };
  if (std::ranges::none_of(*live, is_there)) return agent_code::kSuccess;
  const int code = mount_service::Unmount(path, force);
  if (mount_service::IsOff(code)) table_.Disconnected(path);
  return code == ret_code::kNoSession ? agent_code::kSuccess : code;
}

std::optional<int> Mounter::Unmount(const std::string& token, const std::string& mount_id,
                                    bool force) {
  const auto mount = table_.BeginUnmount(token, mount_id);
  if (!mount) return std::nullopt;
  if (mount->phase == Mount::Phase::kMounting || mount->phase == Mount::Phase::kUnmounting) {
    return agent_code::kInTransition;
  }
  if (mount->phase != Mount::Phase::kMounted) return agent_code::kSuccess;
  const int code = mount_service::Unmount(mount->path, force);
  TS_LOG(MESSAGE, kLogAgent, "Unmounting drive %s gave %d", mount_id.c_str(), code);
  // A service that has died meanwhile takes the volume with it, and it is not to be restored.
  table_.End(mount_id, !mount_service::IsOff(code) && code != ret_code::kNoAnswer);
  return code;
}

void Mounter::MountAtStart(const AccountPtr& account) {
  const int plan = table_.Plan(account->token);
  for (const Drive& planned : store_.DrivesOf(account->Email())) {
    if (!MountsAtStart(planned, account->core.GetUserInfo())) continue;
    if (table_.Find(account->token, planned.MountId())) continue;
    own_mounts_.Post([this, account, plan, id = planned.id] {
      table_.AwaitAdoption(account->token);
      // Its tokens may have been renewed while it waited.
      const auto drive = store_.Find(account->Email(), id);
      if (!drive) return;
      const int code = Connect(*account, *drive, UsualMountPath(*drive), JsonOf({}), plan).code;
      if (code)
        TS_LOG(WARNING, kLogAgent, "Drive %s is not mounted at start: %d", id.c_str(), code);
    });
  }
}

void Mounter::Restore(const std::string& mount_id) {
  own_mounts_.Post([this, mount_id] { TryRestore(mount_id); });
}

void Mounter::TryRestore(const std::string& mount_id) {
  const auto mount = table_.BeginRestore(mount_id);
  if (!mount) return;
  const AccountPtr account = accounts_.Find(mount->token);
  const Drives drives = account ? store_.DrivesOf(account->Email()) : Drives();
  const auto drive = std::ranges::find(drives, mount_id, &Drive::MountId);

  const bool is_known = drive != drives.end();
  const int code = is_known ? Send(*account, *drive, *mount, {}).code : agent_code::kFailed;
  if (code == ret_code::kSuccess) return table_.End(mount_id, true);
  if (!is_known || mount->restore_tries >= kRestoreTries) {
    table_.End(mount_id, false);
    return PublishVanished(mount->path, "restore");
  }
  table_.PostponeRestore(mount_id, /*service_is_gone=*/code == ret_code::kNoAnswer);
  if (code == ret_code::kNoAnswer) return;
  RunDetached(kLogAgent, __func__, [this, mount_id] {
    std::this_thread::sleep_for(kPauseBetweenRestores);
    Restore(mount_id);
  });
}

void Mounter::UnmountWithoutAsking(const std::string& token, const std::string& mount_id) {
  const Deadline patience(kTimeForUploads);
  for (bool force = false; table_.Find(token, mount_id);) {
    table_.AwaitSettled(mount_id);
    const auto code = Unmount(token, mount_id, force);
    if (code == agent_code::kInTransition) continue;
    if (force) return;
    if (code == ret_code::kUploadsRunning && !patience.HasPassed()) {
      std::this_thread::sleep_for(kPauseBetweenUnmounts);
    } else {
      force = true;
    }
  }
}

void Mounter::UnmountAll(const std::string& token) {
  table_.CancelPlans(token);
  std::vector<std::jthread> unmounts;
  for (const std::string& id : table_.IdsOf(token)) {
    unmounts.emplace_back([this, &token, id] {
      RunGuarded(kLogAgent, "unmount", [&] { UnmountWithoutAsking(token, id); });
    });
  }
}

void Mounter::PassNewTokens(const Account& account, const JsonObject& before, const Drive& drive) {
  const JsonObject tokens = TokensOf(drive.record);
  if (tokens.GetKeys().empty() || tokens.ToText() == TokensOf(before).ToText()) return;
  if (!table_.Find(account.token, drive.MountId())) return;
  JsonObject protocol_info = drive.record["protocol_info"].Copy();
  for (const std::string& name : tokens.GetKeys()) protocol_info.Insert(name.c_str(), tokens[name]);
  mount_service::Send(JsonOf({{"cmd", "update_protocol_info"},
                              {"param1", drive.MountId()},
                              {"param2", protocol_info.ToText()}}),
                      mount_service::kShortLimitMs);
}

}  // namespace agent
