#include "service/locks/tfls_session.h"

#include <cstring>

#include "common/crypto.h"
#include "common/guarded.h"
#include "common/http/backoff.h"
#include "common/trust.h"
#include "service/drives/drive_list.h"
#include "service/drives/events.h"
#include "service/locks/drive_locks.h"
#include "service/locks/step_timer.h"
#include "service/settings.h"

namespace {

constexpr std::chrono::seconds kPauseBeforeReconnecting{5};
constexpr std::chrono::seconds kSlowDrive{20};
constexpr size_t kShownOfToken = 4;
constexpr int kDefaultCompression = -1;

IPush* NewPushClient() {
  IPush* client = nullptr;
  GetPushPP(&client);
  return client;
}

void PublishChannelEvent(const char* op, const std::string& channel) {
  PublishEvent(JsonOf({{"cmd", "tfls"}, {"op", op}, {"channel", channel}}));
}

void ForEachDriveOf(const std::string& channel, const char* step,
                    const std::function<void(DriveLocks&)>& tell) {
  const Sessions drives = DriveList::Instance().Select(
      [&](DriveSession& drive) { return drive.IsMounted() && drive.GetPushChannel() == channel; });
  const std::string masked = MaskChannel(channel);
  for (const SessionPtr& drive : drives) {
    TS_LOG(DEBUG, kLogService, "%s BEGIN drive=%d channel=%s", step, drive->GetDriveID(),
           masked.c_str());
    const StepTimer timer(kSlowDrive);
    RunGuarded(kLogService, step, [&] { tell(DriveLocks::Of(*drive)); });
    timer.Log("%s END   drive=%d channel=%s", step, drive->GetDriveID(), masked.c_str());
  }
}

// While a drive is being replaced there are two sessions, of which the mounted one counts.
SessionPtr DriveWithId(int id) {
  const Sessions drives =
      DriveList::Instance().Select([id](DriveSession& drive) { return drive.GetDriveID() == id; });
  const auto mounted = std::ranges::find_if(drives, &DriveSession::IsMounted);
  if (mounted != drives.end()) return *mounted;
  return drives.empty() ? nullptr : drives.front();
}

void OnFileLocked_Unlocked(const std::string& op, const JsonObject& notice,
                           const std::shared_ptr<TFLSession>& session) {
  if (!notice.Find("drive_id") || !notice.HasObject("operated_by")) return;
  const int drive_id = notice["drive_id"];
  const SessionPtr drive = DriveWithId(drive_id);
  for (const JsonObject& file : notice.ItemsAt("files")) {
    const std::string path = file.TextAt("file_id"), holder = file.TextAt("operated_by"),
                      device = file.TextAt("device_guid");
    if (drive) {
      DriveLocks::Of(*drive).AddLockedUnlockedFile(op, path, holder, device, /*notice=*/true);
      // Most likely one's own lock, whose answer was lost.
      if (device == drive->GetDeviceID()) DriveLocks::Of(*drive).FetchLocksInBackground(session);
    } else {
      JsonObject event = LockEventMessage(op, device, drive_id, path);
      event.Insert("operated_by", holder);
      PublishEvent(event);
    }
  }
}

}  // namespace

std::string MaskChannel(const std::string& channel) {
  if (channel.empty()) return {};
  const size_t token_size = std::min(channel.find('/'), channel.size());
  return channel.substr(0, std::min(token_size, kShownOfToken)) + "***" +
         channel.substr(token_size);
}

TFLSession::TFLSession(std::string channel, std::string token, LockProxy proxy)
    : channel_(std::move(channel)),
      api_(std::move(token), std::move(proxy)),
      push_(NewPushClient(), [](IPush* client) { client->Release(); }) {}

void TFLSession::Connect() {
  const std::lock_guard lock(connect_mutex_);
  if (closed_.IsStopped()) {
    TS_LOG(DEBUG, kLogService, "TFLS Connect skipped (closing)");
    return;
  }
  TS_LOG(DEBUG, kLogService, "TFLS Connect");
  const LockProxy proxy = IsLoopbackUrl(GetLockPushServer()) ? LockProxy() : api_.GetProxy();
  if (push_) push_->Connect(this, proxy.uri.c_str(), proxy.user.c_str(), proxy.password.c_str());
}

void TFLSession::Close() {
  TS_LOG(DEBUG, kLogService, "TFLS will be closed.");
  {
    const std::lock_guard lock(connect_mutex_);
    closed_.Stop();
  }
  api_.Cancel();
  if (push_) push_->Disconnect();
  connected_ = false;
  ++generation_;
  TS_LOG(DEBUG, kLogService, "TFLS is Closed");
}

// The channel's name holds the token. No address makes the attempt fail, as with a server that is
// down.
std::string TFLSession::GetPushServer() {
  const std::string address = GetLockPushServer();
  return MaySendSecretsTo(address) ? address : "";
}

// On a thread of its own, so that a slow list holds up neither the notices nor the news of a drop.
void TFLSession::Connected() {
  connected_ = true;
  TS_LOG(DEBUG, kLogService, "TFLS Connected");
  PublishChannelEvent("channel_opened", channel_);
  RunDetached(kLogService, "TFLS Connected",
              std::bind_front(&TFLSession::BringDrivesUpToDate, shared_from_this(), generation()));
}

void TFLSession::BringDrivesUpToDate(unsigned long long generation) {
  ForEachDriveOf(channel_, "TFLS_Connected", [&](DriveLocks& locks) {
    if (generation == generation_) locks.TFLS_Connected(*this);
  });
}

void TFLSession::Error(int code) {
  TS_LOG(DEBUG, kLogService, "TFLS Error %d", code);
  Disconnected();
}

void TFLSession::Disconnected() {
  TS_LOG(ERROR, kLogService, "TFLS Disconnected");
  connected_ = false;
  const unsigned long long generation = ++generation_;
  PublishChannelEvent("channel_closed", channel_);
  ForEachDriveOf(channel_, "TFLS_Disconnected", &DriveLocks::TFLS_Disconnected);
  RunDetached(kLogService, "TFLS reconnect",
              std::bind_front(&TFLSession::ReconnectLater, shared_from_this(), generation));
}

void TFLSession::ReconnectLater(unsigned long long generation) {
  if (closed_.WaitFor(RetryPause(kPauseBeforeReconnecting)) || generation != generation_) return;
  TS_LOG(DEBUG, kLogService, "Try to reconnect");
  Connect();
}

void TFLSession::MessageReceived(const char* text) {
  TS_LOG(VERBOSE, kLogService, "%s >> %s", __func__,
         compress_string(text, std::strlen(text), kDefaultCompression).c_str());
  RunGuarded(kLogService, __func__, [&] {
    const JsonObject notice = JsonObject::Parse(text).value_or(JsonObject());
    const std::string op = notice.TextAt("op");
    if ((op == "file_locked" || op == "file_unlocked") && !api_.IsEcho(notice)) {
      OnFileLocked_Unlocked(op, notice, shared_from_this());
    }
  });
}
