#include "service/drives/parent_pipe.h"

#include <csignal>
#include <thread>

#include "common/control/result_codes.h"
#include "common/guarded.h"
#include "common/process_waiter.h"
#include "platform/process.h"
#include "service/drives/child_monitor.h"
#include "service/drives/drive_list.h"
#include "service/drives/events.h"
#include "service/drives/upload_linger.h"

namespace {

using namespace std::chrono_literals;

// Lets programs that watch the events close their files on the drive.
constexpr auto kNoticeBeforeUnmount = 500ms;
// The child takes up to 300 s to save what it has not sent.
constexpr auto kDisconnectReplyLimit = 330s;
constexpr auto kRefreshReplyLimit = 120s;
constexpr auto kReplyLimit = 60s;
constexpr auto kTimeForChildToEnd = 5s;

}  // namespace

CParentPipe::CParentPipe(const std::string& pipe_id, const JsonObject& request)
    : DriveSession(request), name_(PipeBaseName(pipe_id)), link_(name_) {}

std::shared_ptr<CParentPipe> CParentPipe::Self() {
  return std::static_pointer_cast<CParentPipe>(shared_from_this());
}

bool CParentPipe::Init(const std::string& pipe_id, const std::string& label) {
  if (!ExecuteChild(pipe_id, label)) {
    TS_LOG(ERROR, kLogService, "%s:: failed to execute child, label: %s, pipe: %s", __func__,
           label.c_str(), pipe_id.c_str());
    return false;
  }
  if (OpenPipes()) return true;
  KillChild();
  FinishChild();
  return false;
}

bool CParentPipe::ExecuteChild(const std::string& pipe_id, const std::string& label) {
  const std::string program = platform::ExecutablePath();
  TS_LOG(DEBUG, kLogService, "exec %s", program.c_str());
  const std::lock_guard lock(child_mutex_);
  if (given_up_) return false;
  child_ = platform::ChildProcess::Start(program, {"-c", pipe_id, label});
  if (!child_) {
    TS_LOG(ERROR, kLogService, "Failed to exec %s. errno %d", program.c_str(), errno);
    return false;
  }
  return ChildMonitor::Add(Self(), child_);
}

bool CParentPipe::OpenPipes() {
  const auto child_has_ended = [child = GetChild()] { return child->WaitUntilEnded(0s); };
  if (!link_.CreatePipeSession(child_has_ended)) {
    TS_LOG(ERROR, kLogService, "%s:: failed to create pipe: %s", "Init", name_.c_str());
    return false;
  }
  TS_LOG(DEBUG, kLogService, "%s:: pipe %s is created", "Init", name_.c_str());
  if (!link_.ConnectPipeSession(child_has_ended)) {
    TS_LOG(ERROR, kLogService, "%s:: failed to connect pipe: %s", "Init", name_.c_str());
    return false;
  }
  TS_LOG(DEBUG, kLogService, "%s:: pipe %s is connected", "Init", name_.c_str());
  return true;
}

int CParentPipe::Mount() {
  // What a child has left that was killed together with its parent would refuse the mount.
  ChildMonitor::ClearDeadVolume(GetMountedPath());
  const std::optional<int> answer = link_.Handshake(
      CopyRecord().ToText(), [this](const std::string& event) { ProcessChildRequest(event); });
  std::unique_lock lock(child_mutex_);
  const bool answered = answer && !given_up_;
  const int result = answered ? *answer : ret_code::kNoSession;
  SetState(result == ret_code::kSuccess ? State::kMounted : State::kUnmounted);
  lock.unlock();
  if (!answered) KillChild();
  if (result != ret_code::kSuccess) FinishChild();
  return result;
}

int CParentPipe::Unmount(bool force, bool all) {
  std::unique_lock lock(GetLock());
  if (!IsMounted()) return ret_code::kNoSession;
  TS_LOG(DEBUG, kLogService, "%s Found child service of %s", __func__, GetMountedPath().c_str());
  SetState(State::kUnmounting);
  PublishUnmountStep("try_to_disconnect");
  std::this_thread::sleep_for(kNoticeBeforeUnmount);

  const int result = RequestDisconnect(force);
  if (!ret_code::IsOff(result)) {
    SetState(State::kMounted);
    PublishUnmountStep("failed_to_disconnect");
    return result;
  }
  GoOff(std::move(lock));
  // A child that has died leaves its unsent files to the next mount.
  const bool died = result == ret_code::kNoSession || result == ret_code::kTimedOut;
  PublishUnmountStep("disconnected", died ? "unexpected" : all ? "disconnect_all" : nullptr);
  return result;
}

void CParentPipe::EndEjected(const std::string& event) {
  WaitForMountAttempt();  // The clients hear of the mount before they hear of its end.
  std::unique_lock lock(GetLock());
  if (!IsMounted()) return;  // An unmount was under way, and has told of the end.
  SetState(State::kUnmounting);
  RequestDisconnect(/*force=*/true);
  GoOff(std::move(lock));
  CZServerSession::GetInstance().Publish(event);
}

void CParentPipe::GoOff(std::unique_lock<std::mutex> lock) {
  FinishChild();
  SetState(State::kUnmounted);
  RemoveSelfFromChildList();
  lock.unlock();
  companion().OnDriveIsOff();
}

int CParentPipe::RequestDisconnect(bool force) {
  const Deadline deadline(kDisconnectReplyLimit);
  const bool service_ends = !ProcessWaiter::GetInstance().GetRunning();
  const auto text = link_.Exchange(
      JsonOf({{"cmd", "disconnect"}, {"force", force}, {"service_ends", service_ends}}).ToText(),
      deadline);
  const auto reply = JsonObject::Parse(text.value_or(""));
  if (!reply) {
    TS_LOG(ERROR, kLogService, "%s Exception occurred while unmounting %s", "Unmount",
           GetMountedPath().c_str());
    // Only a child that is past its own limit: any other may still be saving files.
    if (!text && deadline.HasPassed()) KillChild();
    return text ? ret_code::kFailed : ret_code::kNoSession;
  }
  if (const auto protocol_info = reply->Find("protocol_info")) {
    PublishEvent(WriteProtocolInfoMessage("unmount", true, *protocol_info));
  }
  return static_cast<int>(reply->NumberAt("result", ret_code::kFailed));
}

void CParentPipe::TerminateChild() {
  const std::lock_guard lock(child_mutex_);
  if (GetState() != State::kMounting) return;
  given_up_ = true;
  if (child_) child_->Signal(SIGKILL);
}

void CParentPipe::OnChildEnded() {
  // A mount or an unmount that is under way sees the end by itself, and reports it.
  WaitForMountAttempt();
  std::unique_lock lock(GetLock());
  FinishChild();
  if (!IsMounted()) return;
  RemoveSelfFromChildList();
  NotifyDisconnected("unexpected");
  lock.unlock();
  companion().OnDriveIsOff();
}

std::shared_ptr<platform::ChildProcess> CParentPipe::GetChild() {
  const std::lock_guard lock(child_mutex_);
  return child_;
}

void CParentPipe::KillChild() { GetChild()->Signal(SIGKILL); }

void CParentPipe::FinishChild() {
  if (!GetChild()->WaitUntilEnded(kTimeForChildToEnd)) return link_.Close();
  link_.DrainAndClose();
  ChildMonitor::ClearDeadVolume(GetMountedPath());
}

std::optional<std::string> CParentPipe::SendJsonReceiveResult(const JsonObject& request) {
  const bool is_refresh = request.TextAt("cmd") == "refresh_path";
  return link_.Exchange(request.ToText(), Deadline(is_refresh ? kRefreshReplyLimit : kReplyLimit));
}

void CParentPipe::ProcessChildRequest(const std::string& text) {
  const auto event = JsonObject::Parse(text);
  if (!event) {
    // By its length only: it may hold tokens.
    TS_LOG(ERROR, kLogService, "%s failed to parse child ts3svc's message [%zu bytes]", __func__,
           text.size());
    return;
  }
  const std::string kind = event->TextAt("cmd");
  if (kind != "fs_event" && kind != "write_protocol_info") return;
  const std::string method = event->TextAt("data/method");
  if (method == "upload") UploadLinger::Instance().NoteUpload();
  if (method == "fs_file_unlock") {
    companion().OnLockedFileRemoved(event->TextAt("data/path"), event->TextAt("data/file_id"));
  } else if (method == "disconnected") {
    // Its end waits for the thread that brings this.
    RunDetached(kLogService, "EndEjected", std::bind_front(&CParentPipe::EndEjected, Self(), text));
  } else {
    CZServerSession::GetInstance().Publish(text);
  }
}
