// "connect", "disconnect" and "disconnect_all".
#include <algorithm>
#include <atomic>

#include "common/control/result_codes.h"
#include "common/crypto.h"
#include "common/log.h"
#include "common/path.h"
#include "common/scope_exit.h"
#include "service/backend/mount_backend.h"
#include "service/commands/msg_processor.h"
#include "service/drives/drive_list.h"
#include "service/drives/events.h"
#include "service/drives/parent_pipe.h"
#include "service/fskit/fskit_session.h"
#include "service/locks/drive_locks.h"

namespace MsgProcessor {
namespace {

using State = DriveSession::State;

// The next pipe id: "_0_<random>", "_1_<random>" ... Pipes lie where every user can make files, so
// nobody may know their names beforehand.
std::string GetStringID() {
  static std::atomic<unsigned long long> next;
  return "_" + std::to_string(next++) + "_" + NewUUID().substr(24);
}

SessionPtr NewSession(MountBackend backend, const std::string& pipe_id, const JsonObject& request) {
  SessionPtr session;
  if (backend == MountBackend::kFSKit) {
    session = std::make_shared<CFSKitSession>(pipe_id, request);
  } else {
    session = std::make_shared<CParentPipe>(pipe_id, request);
  }
  session->SetCompanion(std::make_unique<DriveLocks>(*session));
  return session;
}

void PublishConnect(const std::string& label) {
  PublishEvent(FsEventMessage(JsonOf({{"method", "connect"}, {"name", label}})));
}

// The event tells what the reply tells, less the empty texts.
void PublishConnected(const std::string& label, const std::string& path, const JsonObject& reply) {
  JsonObject data = JsonOf({{"method", "connected"}, {"name", label}, {"drive", path}});
  for (const std::string& member : reply.GetKeys()) {
    if (!reply.TextAt(member.c_str()).empty()) data.Insert(member.c_str(), reply[member]);
  }
  PublishEvent(FsEventMessage(data));
}

// Ends an older session of a drive that is not mounted. False when it is mounted, or has just
// become so.
bool Discard(DriveSession& older) {
  if (older.GetState() == State::kUnmounting) return true;  // It leaves by itself.
  if (older.IsMounted()) return false;
  older.TerminateChild();
  older.WaitForMountAttempt();
  if (older.GetState() != State::kUnmounted) return !older.IsMounted();
  DriveList::Instance().Remove(older);
  return true;
}

// False when the older session's drive stays mounted; it then stays in the list too.
bool Replace(DriveSession& older) {
  if (Discard(older)) return true;
  older.WaitForMountAttempt();
  TS_LOG(MESSAGE, kLogService, "%s:: Cleaning up existing mount (same drive_id) before remount",
         "Mount");
  older.Unmount(/*force=*/true, /*all=*/false);
  return !older.IsMounted();
}

// A child mounts when it finds its path free. Two at once might both, one volume over the other.
bool IsPathSpokenFor(const DriveSession& session, const Sessions& older) {
  const std::string path = remove_tail_slashes(session.GetMountedPath());
  return session.IsFuseDrive() && std::ranges::any_of(older, [&](const SessionPtr& other) {
           return other->GetState() == State::kMounting &&
                  remove_tail_slashes(other->GetMountedPath()) == path;
         });
}

// For a machine that can mount only through an extension that is not usable yet. A drive that is
// mounted stays so.
JsonObject RefuseMount(const JsonObject& request) {
  const std::string id = request.TextAt("protocol_info/drive_id");
  for (const SessionPtr& older : DriveList::Instance().All()) {
    if (older->HasDriveID(id)) Discard(*older);
  }
  const FSKitProbeResult probe = MountBackendChooser::Instance().LastMountBackendProbe();
  const std::string onboarding = MountRefusalOnboarding(probe);
  TS_LOG(ERROR, kLogService,
         "%s:: mount refused (-110) on a FSKit-only machine -- registered=%d enabled=%d known=%d "
         "onboarding=%s",
         "Mount", probe.registered, probe.enabled, probe.known, onboarding.c_str());

  JsonObject reply = Result(ret_code::kFSKitUnavailable);
  if (onboarding != "none") reply.Insert("onboarding", onboarding);
  const std::string label = request.TextAt("mount_info/name");
  PublishConnect(label);
  PublishConnected(label, "", reply);
  return reply;
}

int MountSession(DriveSession& session, const std::string& pipe_id, const Sessions& older) try {
  const std::string label = session.CopyRecord()["mount_info"]["name"];
  bool replaced = true;
  for (const SessionPtr& other : older) {
    if (other->IsSameDrive(session)) replaced &= Replace(*other);
  }
  TS_LOG(DEBUG, kLogService, "pipe id %s,", pipe_id.c_str());
  PublishConnect(label);
  if (!replaced || IsPathSpokenFor(session, older)) return ret_code::kAlreadyMounted;
  if (!session.Init(pipe_id, label)) {
    return session.IsFuseDrive() ? ret_code::kNoSession : ret_code::kMountFailed;
  }
  const int result = session.Mount();
  if (result == ret_code::kSuccess) {
    TS_LOG(DEBUG, kLogService, "%s:: mounted. label :%s, pipe: %s", "Mount", label.c_str(),
           pipe_id.c_str());
    DriveLocks::Of(session).TFLS_Open();
  } else {
    TS_LOG(ERROR, kLogService, "%s:: failed to mount. label: %s, pipe: %s", "Mount", label.c_str(),
           pipe_id.c_str());
  }
  return result;
} catch (...) {
  TS_LOG(ERROR, kLogService, "%s Exception occurred while mounting.", "Mount");
  return session.IsMounted() ? ret_code::kSuccess : ret_code::kException;
}

JsonObject MountReply(int result, const JsonObject& record) {
  JsonObject reply = Result(result);
  if (record.Find("last_error_message")) {
    reply.Insert("message", record.TextAt("last_error_message"));
  }
  if (const std::string reason = record.TextAt("last_error_reason"); !reason.empty()) {
    reply.Insert("failure_reason", reason);
  }
  return reply;
}

}  // namespace

JsonObject Mount(const JsonObject& request) {
  const MountBackend backend = MountBackendChooser::Instance().CurrentMountBackend();
  const std::string pipe_id = GetStringID();
  if (backend == MountBackend::kUnavailable) return RefuseMount(request);

  const SessionPtr session = NewSession(backend, pipe_id, request);
  const ScopeExit end_attempt([&] { session->EndMountAttempt(); });
  const int result = MountSession(*session, pipe_id, DriveList::Instance().Add(session));
  const bool mounted = result == ret_code::kSuccess;
  if (!mounted) {
    session->SetState(State::kUnmounted);
    session->Close();
    DriveList::Instance().Remove(*session);
  }
  JsonObject reply = MountReply(result, session->CopyRecord());
  PublishConnected(session->GetLabel(), mounted ? session->GetMountedPath() : "", reply);
  return reply;
}

JsonObject Unmount(const JsonObject& request) {
  const std::string path = request["data"]["unmount_path"];
  const bool force = request["force"];
  TS_LOG(DEBUG, kLogService, "%s %s", __func__, path.c_str());
  int result = ret_code::kNoSession;
  if (const SessionPtr session = DriveList::Instance().FindMountedDrive(path)) {
    result = session->Unmount(force, /*all=*/false);
  } else {
    TS_LOG(ERROR, kLogService, "%s There is no child ts3svc for %s ", __func__, path.c_str());
  }
  TS_LOG(DEBUG, kLogService, "Unmount result : %d", result);
  return Result(result);
}

// The events tell how each drive fared.
JsonObject UnmountAll(const JsonObject& request) {
  UnmountInParallel(DriveList::Instance().Select(&DriveSession::IsMounted), request["force"],
                    /*all=*/true, Deadline::Never());
  return Result(ret_code::kSuccess);
}

}  // namespace MsgProcessor
