#include "agent/mounts/mounts.h"

#include <algorithm>
#include <thread>

#include "agent/base/events.h"
#include "agent/mounts/mount_request.h"
#include "agent/settings/settings.h"
#include "agent/store/account_list.h"
#include "common/control/agent_codes.h"
#include "common/control/result_codes.h"
#include "common/guarded.h"
#include "common/json_of.h"
#include "common/process_waiter.h"
#include "common/scope_exit.h"
#include "platform/mounts.h"

namespace agent {
namespace {

using namespace std::chrono_literals;

constexpr int kAutoConnectAtSignIn = 2;
constexpr int kRestoreTries = 3;
constexpr auto kPauseBetweenRestores = 5s;
constexpr std::chrono::seconds kFirstPauseForUploads = 1s, kLongestPauseForUploads = 16s;
constexpr auto kPauseBetweenQuestions = 1s;
constexpr std::chrono::seconds kFirstPauseBetweenHandOvers = 1s,
                               kLongestPauseBetweenHandOvers = 64s;

JsonObject OneTimeValuesOf(JsonObject record) { return TakeOneTimeValues(record); }

bool HasOneTimeValues(const JsonObject& record) {
  return !OneTimeValuesOf(record).GetKeys().empty();
}

// Of `drive`, whose mount gets them. What the user has typed since is still to be handed over.
void DropOneTimeValues(DriveStore& store, const Account& account, const Drive& drive) {
  const std::string used = OneTimeValuesOf(drive.record).ToText();
  store.Note(account.Email(), [&](Drives& drives) {
    Drive* const stored = FindDriveByGuid(drives, drive.guid);
    if (stored && OneTimeValuesOf(stored->record).ToText() == used)
      TakeOneTimeValues(stored->record);
  });
}

bool MountsAtStart(const Drive& drive, const UserInfo& user) {
  const bool is_member = user.multi_user && !user.is_team_maintainer;
  return drive.record.NumberAt("mount_info/auto_connect") == kAutoConnectAtSignIn &&
         !NeedsTypedPassword(drive.record) && !(is_member && LacksMembersSetUp(drive.record));
}

// Waits for the service's word of a mount, or until the volume has gone with a dead service.
bool AwaitIsLive(const Mount& mount) {
  for (;; std::this_thread::sleep_for(kPauseBetweenQuestions)) {
    const auto live = mount_service::ListMounts();
    if (!live && platform::IsMounted(mount.path)) continue;
    const mount_service::LiveMount* found = live ? FindLive(*live, mount) : nullptr;
    if (!found || found->mounted) return found != nullptr;
  }
}

}  // namespace

Mounts::Mounts(const AccountList& accounts, DriveStore& store, const Settings& settings,
               const Proxy& proxy)
    : accounts_(accounts), store_(store), settings_(settings), proxy_(proxy) {
  Resume();
}

mount_service::Reply Mounts::Connect(const Account& account, const Drive& drive,
                                     const std::string& path, const JsonObject& typed,
                                     bool for_start) {
  if (!IsMountPath(path)) return {agent_code::kFailed};
  const bool one_time = !typed.GetKeys().empty() || HasOneTimeValues(drive.record);
  const Mount mount{drive.guid, account.owner_tag, drive.Name(), path, one_time};
  if (const int refusal = table_.BeginMount(mount, for_start)) return {refusal};
  bool mounted = false;
  const ScopeExit end([&] {
    table_.End(drive.guid, mounted);
    WriteDown();
  });
  // Whoever removes a drive takes its volume off after that, and so sees this mount; or it is gone
  // here by now.
  const auto current = store_.FindByGuid(account.Email(), drive.guid);
  if (!current || current->IsGoingOff()) return {agent_code::kFailed};
  const mount_service::Reply reply = Send(account, *current, mount, typed);
  mounted = reply.code == ret_code::kSuccess;
  return reply;
}

mount_service::Reply Mounts::Send(const Account& account, const Drive& drive, const Mount& mount,
                                  const JsonObject& typed) {
  const JsonObject request = BuildMountRequest(account, drive, mount.path, settings_.Get(), typed);
  DropOneTimeValues(store_, account, drive);
  const mount_service::Reply reply = mount_service::Send(request, mount_service::kNoLimit);
  TS_LOG(MESSAGE, kLogAgent, "Mounting drive %s gave %d", drive.id.c_str(), reply.code);
  return reply;
}

int Mounts::Disconnect(const Account& account, const Drive& drive, const std::string& path,
                       bool force) {
  if (const auto code = Unmount(account.owner_tag, drive.guid, force)) return *code;
  if (Find(account, drive)) return agent_code::kInTransition;
  const auto live = mount_service::ListMounts();
  if (!live) return ret_code::kNoAnswer;
  const auto is_there = [&](const mount_service::LiveMount& mount) {
    return mount.path == path && mount.owner_tag == account.owner_tag;
  };
  if (std::ranges::none_of(*live, is_there)) return agent_code::kSuccess;
  const int code = mount_service::Unmount(path, force);
  if (ret_code::IsOff(code)) table_.Disconnected(path);
  return code == ret_code::kNoSession ? agent_code::kSuccess : code;
}

std::optional<int> Mounts::Unmount(const std::string& owner, const std::string& guid, bool force) {
  const auto mount = table_.BeginUnmount(owner, guid);
  if (!mount) return std::nullopt;
  bool is_off = false;
  const ScopeExit end([&] {
    table_.End(guid, !is_off);
    WriteDown();
  });
  const int code = EndVolume(*mount, force);
  is_off = ret_code::IsOff(code);
  TS_LOG(MESSAGE, kLogAgent, "Unmounting drive %s gave %d", guid.c_str(), code);
  return code;
}

// No answer is no end: the volume may well be mounted still.
int Mounts::EndVolume(const Mount& mount, bool force) {
  if (mount.phase == Mount::Phase::kLost && !AwaitIsLive(mount)) return agent_code::kSuccess;
  for (;;) {
    const int code = mount_service::Unmount(mount.path, force);
    if (code != ret_code::kNoAnswer) return code;
    if (!AwaitIsLive(mount)) return agent_code::kSuccess;
  }
}

void Mounts::MountAtStart(const AccountPtr& account) {
  table_.WantStart(account->owner_tag, true);
  RunDetached(kLogAgent, __func__, [this, account] {
    table_.AwaitAdoption(account->owner_tag);
    for (const Drive& drive : store_.DrivesOf(account->Email())) {
      if (!MountsAtStart(drive, account->core.GetUserInfo())) continue;
      // Each by itself: a stuck server holds up nobody else's drive.
      RunDetached(kLogAgent, "mount at start", [this, account, drive] {
        // It may be going off since the last interface has quit.
        if (table_.AwaitSettled(account->owner_tag, drive.guid)) return;
        const int code =
            Connect(*account, drive, UsualMountPath(drive), JsonOf({}), /*for_start=*/true).code;
        if (code == agent_code::kSuccess) return;
        TS_LOG(WARNING, kLogAgent, "Drive %s is not mounted at start: %d", drive.id.c_str(), code);
      });
    }
  });
}

void Mounts::Restore(const Mount& mount) {
  int code = agent_code::kFailed;
  bool is_known = false;
  RunGuarded(kLogAgent, __func__, [&] {
    const std::vector<AccountPtr> accounts = accounts_.All();
    const auto account = std::ranges::find(
        accounts, mount.owner, [](const AccountPtr& other) { return other->owner_tag; });
    if (account == accounts.end() || (*account)->leaving) return;
    const auto drive = store_.FindByGuid((*account)->Email(), mount.guid);
    is_known = drive && !drive->IsGoingOff();
    if (is_known) code = Send(**account, *drive, mount, {}).code;
  });
  if (code == ret_code::kSuccess) return table_.End(mount.guid, true);
  // Servers lock out who keeps trying a refused password.
  const bool may_help = code != ret_code::kFailed && mount.restore_tries < kRestoreTries;
  if (is_known && (code == ret_code::kNoAnswer || may_help)) {
    return table_.EndAsLost(mount.guid, Deadline(kPauseBetweenRestores));
  }
  table_.End(mount.guid, false);
  PublishVanished(mount.path, "restore");
}

bool Mounts::TakeOff(const std::string& owner, const std::string& guid, Deadline patience,
                     const std::function<bool()>& may_stay) {
  auto pause = kFirstPauseForUploads;
  for (bool force = false; table_.AwaitSettled(owner, guid) && !may_stay();) {
    const auto code = Unmount(owner, guid, force);
    if (!code) continue;  // Somebody was quicker.
    const bool is_off = ret_code::IsOff(*code);
    if (is_off || force) return is_off;
    force = code != ret_code::kUploadsRunning || patience.HasPassed();
    if (force) continue;
    std::this_thread::sleep_for(std::min<Deadline::Clock::duration>(pause, patience.Left()));
    pause = std::min(pause * 2, kLongestPauseForUploads);
  }
  return false;
}

void Mounts::TakeAllOff(const std::string& owner, Deadline patience) {
  table_.WantStart(owner, false);
  const auto is_back = [&] { return table_.WantsStart(owner); };
  std::vector<std::jthread> unmounts;
  for (const Mount& mount : table_.All()) {
    if (mount.owner != owner) continue;
    unmounts.emplace_back([&, guid = mount.guid] {
      RunGuarded(kLogAgent, "unmount", [&] { TakeOff(owner, guid, patience, is_back); });
    });
  }
}

void Mounts::PassNewSignIn(const Account& account, const JsonObject& before, const Drive& drive) {
  const JsonObject sign_in = SignInOf(drive.record);
  // The same password or key may be good again, and the drive sends nothing until it gets one. An
  // older token may be used up.
  const bool is_typed = sign_in.Find("password") || sign_in.Find("key_file");
  const bool is_new = is_typed || sign_in.ToText() != SignInOf(before).ToText();
  if (sign_in.GetKeys().empty() || !is_new || HandOverSignIn(account.owner_tag, drive.guid)) return;
  RunDetached(kLogAgent, __func__, [this, owner = account.owner_tag, guid = drive.guid] {
    auto pause = kFirstPauseBetweenHandOvers;
    while (!ProcessWaiter::GetInstance().WaitFor(pause) && !HandOverSignIn(owner, guid)) {
      pause = std::min(pause * 2, kLongestPauseBetweenHandOvers);
    }
  });
}

// False when the mount doesn't have it yet.
bool Mounts::HandOverSignIn(const std::string& owner, const std::string& guid) {
  const std::vector<AccountPtr> accounts = accounts_.All();
  const auto account =
      std::ranges::find(accounts, owner, [](const AccountPtr& other) { return other->owner_tag; });
  if (account == accounts.end() || !table_.Find(owner, guid)) return true;
  const auto drive = store_.FindByGuid((*account)->Email(), guid);
  if (!drive) return true;
  JsonObject protocol_info = drive->record["protocol_info"].Copy();
  const JsonObject sign_in = SignInOf(drive->record);
  for (const std::string& name : sign_in.GetKeys())
    protocol_info.Insert(name.c_str(), sign_in[name]);
  const JsonObject request = JsonOf(
      {{"cmd", "update_protocol_info"}, {"param1", guid}, {"param2", protocol_info.ToText()}});
  if (mount_service::Send(request, mount_service::kShortLimitMs).code != ret_code::kSuccess) {
    return false;
  }
  if (HasOneTimeValues(drive->record)) DropOneTimeValues(store_, **account, *drive);
  PublishDriveChanged((*account)->token, drive->id, guid, drive->record);
  return true;
}

}  // namespace agent
