#include "browse/session.h"

#include <chrono>
#include <condition_variable>
#include <map>

#include "browse/file_record.h"
#include "browse/placement.h"
#include "browse/result.h"
#include "browse/shim_logger.h"
#include "browse/transfer.h"
#include "common/json_of.h"
#include "common/protocol_call.h"
#include "common/text_result.h"

namespace tsbr {
namespace {

constexpr std::chrono::seconds kOperationsGrace(30);

struct SessionTable {
  std::mutex mutex;
  std::condition_variable idle;
  std::map<int64_t, std::shared_ptr<Session>> open;
  std::atomic<int64_t> next_handle = 1;
};

// Never destroyed: at exit, the libraries below an open connector may have ended already.
SessionTable& Sessions() {
  static auto* const table = new SessionTable;
  return *table;
}

std::string MemberAsJson(const JsonObject& spec, const char* name) {
  return spec.HasObject(name) ? Dump(spec[name]) : "{}";
}

void SetOptions(IProtocol_V2& protocol, const JsonObject& spec, bool verbose) {
  // A connector may not know an option; whether it can work shows when it signs in.
  const auto set = [&](const char* key, const std::string& value) {
    protocol.SetOpt(key, value.c_str());
  };
  const std::string pid = TextOnly(spec, "pid"), root_path = TextOnly(spec, "root_path");
  set("pid", pid.empty() ? TextOnly(spec, "protocol_info/pid") : pid);
  set("option_fields", MemberAsJson(spec, "option_info"));
  if (!root_path.empty()) set("root_path", root_path);
  if (verbose) set("verbose", "on");
  set("disable_async_filelist", "on");
}

AERROR Connect(Session& session, const std::string& sign_in) {
  session.auth.SetInConnect(true);
  const AERROR result = CallProtocol(*session.protocol, nullptr, [&](char**) {
    return session.protocol->Connect(&session.auth, sign_in.c_str());
  });
  session.auth.SetInConnect(false);
  return result;
}

char* Open(const JsonObject& spec) {
  const std::string type = TextOnly(spec, "type");
  if (type.empty()) return Fail(TSBR_INVALID_ARGUMENT, "spec.type is empty");
  const bool verbose = spec["verbose"].IsBool() && spec.BoolAt("verbose");
  ShimLogger::Instance().Configure(TextOnly(spec, "log_path"), verbose);

  const auto session = std::make_shared<Session>();
  session->module = AcquireModule(type);
  if (!session->module) return Fail(TSBR_MODULE_UNAVAILABLE, "protocol module not found: " + type);
  session->handle = Sessions().next_handle++;
  session->type = type;
  session->notes = TextOnly(spec, "notes_path");
  IProtocol_V2* const made = session->module->NewConnector(&session->manager);
  if (!made) return Fail(TSBR_MODULE_UNAVAILABLE, "GetProtocol failed: " + type);
  session->protocol = ShareRefObject(made);
  session->manager.FromJson(spec["protocol_info"]);
  SetOptions(*made, spec, verbose);
  session->manager.SetHandle(session->handle);

  if (const AERROR result = Connect(*session, MemberAsJson(spec, "connect_info"))) {
    const tsbr_code code = MapAError(result);
    return Fail(code == TSBR_OTHER ? TSBR_CONNECT_FAILED : code, "Connect failed", result);
  }
  const auto get_root = [made](char* buf, int* len) { return made->GetRootID(buf, len); };
  if (const AERROR result = ReceiveText(get_root, &session->root_id)) {
    return Fail(MapSessionError(*session, result), "GetRootID failed", result);
  }

  // First, or a listing could come between two steps of it and show no file at all.
  PutLeftoversRight(*session, std::nullopt);

  char* const answer =
      Ok(JsonOf({{"handle", session->handle}, {"root_id", session->root_id}, {"type", type}}));
  if (!answer) return nullptr;  // Nobody would learn the handle.
  {
    const std::lock_guard lock(Sessions().mutex);
    Sessions().open[session->handle] = session;
  }
  ShimLogger::Instance().Note("session opened handle=" + std::to_string(session->handle) +
                              " type=" + type);
  return answer;
}

void Close(int64_t handle) {
  SessionTable& table = Sessions();
  std::unique_lock lock(table.mutex);
  auto entry = table.open.extract(handle);
  lock.unlock();
  if (!entry) return;
  std::shared_ptr<Session> session = std::move(entry.mapped());
  session->closing = true;
  CloseTransfersForSession(handle);

  lock.lock();
  session->awaited = true;
  table.idle.wait_for(lock, kOperationsGrace, [&] { return session->busy_count == 0; });
  session->awaited = false;
  lock.unlock();
  session.reset();
  ShimLogger::Instance().Note("session closed handle=" + std::to_string(handle));
}

}  // namespace

SessionGuard::SessionGuard(int64_t handle) {
  const std::lock_guard lock(Sessions().mutex);
  const auto found = Sessions().open.find(handle);
  if (found == Sessions().open.end()) return;
  session_ = found->second;
  ++session_->busy_count;
}

SessionGuard::~SessionGuard() {
  if (!session_) return;
  const std::lock_guard lock(Sessions().mutex);
  --session_->busy_count;
  // A waiting tsbr_close is to be the last holder, so that the connector has ended when it returns.
  // Without one this may be the last, and then ends the connector after the lock is given up.
  if (session_->awaited) session_.reset();
  Sessions().idle.notify_all();
}

char* NoSuchSession() { return Fail(TSBR_NOT_FOUND, "no such session"); }

tsbr_code MapSessionError(const Session& session, AERROR result) {
  const tsbr_code code = MapAError(result);
  const bool like_expiry = code == TSBR_ACCESS_DENIED || result == AERROR::FAILED;
  return like_expiry && session.auth.refresh_refused() ? TSBR_REAUTH_REQUIRED : code;
}

}  // namespace tsbr

char* tsbr_open(const char* spec_json) {
  return tsbr::Answer(__func__, [&] {
    if (!spec_json) return tsbr::Fail(TSBR_INVALID_ARGUMENT, "spec_json is null");
    const auto spec = JsonObject::Parse(spec_json);
    if (!spec || !spec->IsObject()) {
      return tsbr::Fail(TSBR_INVALID_ARGUMENT, "spec_json is not an object");
    }
    return tsbr::Open(*spec);
  });
}

void tsbr_close(int64_t handle) {
  try {
    tsbr::Close(handle);
  } catch (...) {  // There is nobody to tell.
  }
}
