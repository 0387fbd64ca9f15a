#include "ui/wizard/drive_add_repository.h"

#include "common/control/result_codes.h"
#include "common/crypto.h"
#include "common/json_of.h"
#include "common/scope_exit.h"
#include "ui/ffi/channel_support.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/protocol_catalog.h"
#include "ui/state/worker.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"
#include "ui/wizard/drive_settings_builder.h"

namespace ui {
namespace {

constexpr int kListCheckCapacity = 65536, kListingCapacity = 524288;
constexpr int kProbes = 3;

std::string testNameOf(const QString& type) { return "ts_conntest_" + type.toStdString(); }

JsonObject connectionPart(const ConnectionTest& test) {
  JsonObject part =
      test.connectInfo.value_or(JsonOf({{"values", protocolValueNodes(test.authValues)}}));
  if (isRcloneBackend(test.type)) {
    part.Insert("storage_type", test.type.toStdString());
    part.Insert("args",
                overlaid(memberOf(part, "args"), JsonOf({{"guid", testNameOf(test.type)}})));
  }
  if (!test.tfaCode.isEmpty()) {
    const JsonObject values = memberOf(part, "values");
    const JsonObject code = JsonOf(
        {{"id", "passphrase"}, {"value", test.tfaCode.toStdString()}, {"will_delete", true}});
    const JsonObject node = overlaid(memberOf(values, "passphrase"), code);
    part.Insert("values", overlaid(values, JsonOf({{"passphrase", node}})));
  }
  return part;
}

void logProxy(const ProxySettings& proxy) {
  const auto given = [](const QString& text) { return text.isEmpty() ? "없음" : "있음"; };
  TsLog::m("ipc", "연결 옵션 proxy type=" + proxy.storedType() + " host=" + given(proxy.host) +
                      ":" + QString::number(proxy.port) + " 인증=" + given(proxy.user));
}

JsonObject decodeObject(const std::string& text) {
  const std::optional<JsonObject> json = JsonObject::Parse(text);
  if (!json && !text.empty()) TsLog::w("ipc", "protocol_info 를 파싱하지 못했다 — 빈 객체로 둔다");
  return json && json->IsObject() ? *json : JsonObject::GetEmptyObject();
}

// A connection that comes when nobody waits for it any more is destroyed.
Task<ProtocolCreateRaw> createWhileAwaited(ProtocolCalls calls, ProtocolCreateRequest request,
                                           std::shared_ptr<bool> awaited) {
  ProtocolCreateRaw answer = co_await calls.create(request);
  if (!*awaited && answer.code > 0) co_await calls.destroy(answer.code);
  co_return answer;
}

}  // namespace

ProtocolConnectException::ProtocolConnectException(const QString& step, int code,
                                                   std::optional<QString> message)
    : std::runtime_error(("ProtocolConnectException(" + step + ", code=" + QString::number(code) +
                          ")" + (message ? ": " + *message : ""))
                             .toStdString()),
      step(step),
      code(code),
      message(message) {}

std::vector<RemoteFolder> parseRemoteFolders(const std::string& text) {
  std::vector<RemoteFolder> folders;
  const std::optional<JsonObject> listing = JsonObject::Parse(text);
  if (!listing && !text.empty()) TsLog::w("ipc", "list 응답을 파싱하지 못했다");
  for (int i = 0; listing && i < listing->GetArraySize(); ++i) {
    const JsonObject item = (*listing)[i];
    if (item.IsObject() && item["id"].IsText() && item["name"].IsText()) {
      folders.push_back({displayTextOf(item["id"]), displayTextOf(item["name"])});
    }
  }
  return folders;
}

template <class T>
Task<T> DriveAddRepository::bounded(QString label, Task<T> call) const {
  const QString limit = QString::number(callLimit.count());
  try {
    co_return co_await withTimeout(clock_, callLimit, std::move(call));
  } catch (const TimeoutException&) {
    TsLog::e("ipc", "🔴 채널 B 가 " + limit + "ms 동안 응답하지 않았다 — 포기한다 (" + label +
                        "). ⚠️ 네이티브 호출은 계속 돈다");
    throw ProtocolCallTimeoutException(label);
  }
}

Task<ProtocolCreateRaw> DriveAddRepository::create(ProtocolCreateRequest request) const {
  const auto awaited = std::make_shared<bool>(true);
  const ScopeExit give_up([awaited] { *awaited = false; });
  const QString label = QString::fromStdString("PROTOCOL_CREATE type=" + request.type);
  co_return co_await bounded(label, createWhileAwaited(calls, request, awaited));
}

Task<ProtocolCommandRaw> DriveAddRepository::runCommand(int id, ProtocolCommand command) const {
  return bounded(QString::fromStdString("PROTOCOL_COMMAND " + command.cmd),
                 calls.command(id, command));
}

Task<JsonObject> DriveAddRepository::protocolPart(ConnectionTest test) const {
  JsonObject part = JsonObject::GetEmptyObject();
  if (test.savedSession) part.Insert("rclone_session", test.savedSession->toStdString());
  if (!isRcloneBackend(test.type)) {
    // Without one, the service doesn't tell of tokens that a later command renews.
    part.Insert("pid", NewUUID());
    co_return part;
  }
  try {
    const QString device = co_await deviceId();
    part.Insert("device_id", device.toStdString());
  } catch (const std::exception& error) {
    TsLog::w(
        "ipc",
        "연결 확인에 device_id 를 싣지 못했다 type=" + test.type + " — 세션 재사용·저장이 안 된다",
        error);
  }
  co_return part;
}

Task<ProtocolSession> DriveAddRepository::connect(ConnectionTest test) const {
  const DriveAddRepository self = *this;
  const bool bridged = isRcloneBackend(test.type);
  logProxy(test.proxy);
  const JsonObject protocol = co_await self.protocolPart(test);
  const Stopwatch watch;
  TsLog::m("ipc", "PROTOCOL_CREATE 시작 type=" + test.type + " rclone=" + boolText(bridged) +
                      " 2fa=" + boolText(!test.tfaCode.isEmpty()) +
                      " saved_session=" + boolText(test.savedSession.has_value()) +
                      " device_id=" + boolText(hasMember(protocol, "device_id")));
  const ProtocolCreateRequest request{test.type.toStdString(), connectionPart(test).ToText(),
                                      buildOptionInfo(test.optionValues, test.proxy).ToText(),
                                      protocol.ToText()};
  const ProtocolCreateRaw created = co_await self.create(request);
  if (created.code <= 0) {
    TsLog::w("ipc", "PROTOCOL_CREATE 실패 type=" + test.type +
                        " rc=" + QString::number(created.code) + watch.note());
    throw ProtocolConnectException("create", created.code);
  }
  TsLog::m("ipc", "PROTOCOL_CREATE 성공 type=" + test.type + watch.note());

  ProtocolSession session{created.code, decodeObject(created.text)};
  std::exception_ptr failure;
  try {
    co_await self.setOpt(session.id, "disable_async_filelist", "on");
    if (bridged) co_await self.checkBridge(session.id, test.type);
    session.userInfo = co_await self.tryUserInfo(session.id);
    co_return session;
  } catch (...) {
    failure = std::current_exception();
  }
  co_await self.destroy(created.code);
  std::rethrow_exception(failure);
}

// The bridge signs in only when it is asked for something.
Task<> DriveAddRepository::checkBridge(int id, QString type) const {
  co_await setOpt(id, "type", type.toStdString());
  co_await setOpt(id, "pid", testNameOf(type));
  const ProtocolCommand list{"list", R"({"id":"/"})", kListCheckCapacity, false};
  const ProtocolCommandRaw answer = co_await runCommand(id, list);
  if (answer.code == 0 || answer.code == ret_code::kBufferTooSmall) co_return;
  const QString text = QString::fromStdString(answer.text);
  TsLog::w("ipc", "rclone list 검증 실패 type=" + type + " rc=" + QString::number(answer.code) +
                      " backend=" + text);
  throw ProtocolConnectException("list", answer.code,
                                 text.isEmpty() ? std::nullopt : std::optional(text));
}

Task<> DriveAddRepository::setOpt(int id, std::string key, std::string value) const {
  const QString label = QString::fromStdString("set_opt(" + key + ")");
  const ProtocolCommand command{.cmd = "set_opt",
                                .param = JsonOf({{"key", key}, {"value", value}}).ToText(),
                                .retryOnInsufficient = false};
  try {
    const ProtocolCommandRaw answer = co_await runCommand(id, command);
    if (answer.code != 0) TsLog::w("ipc", label + " rc=" + QString::number(answer.code));
  } catch (const std::exception& error) {
    TsLog::w("ipc", label + " 실패", error);
  }
}

Task<std::optional<QString>> DriveAddRepository::tryUserInfo(int id) const {
  try {
    const QString text = co_await userInfo(id);
    if (!text.isEmpty()) co_return std::optional(text);
  } catch (const std::exception& error) {
    TsLog::w("ipc", "userinfo 실패 — 계정 라벨 없이 진행한다", error);
  }
  co_return std::nullopt;
}

Task<QString> DriveAddRepository::userInfo(int id) const {
  const ProtocolCommand command{"userinfo"};
  const ProtocolCommandRaw answer = co_await runCommand(id, command);
  QString text = QString::fromStdString(answer.text);
  TsLog::d("ipc", QString("userinfo rc=%1 len=%2").arg(answer.code).arg(text.size()));
  if (answer.code < 0) throw ProtocolConnectException("userinfo", answer.code);
  co_return text;
}

Task<QString> DriveAddRepository::rootId(int id) const {
  const ProtocolCommand command{"get_root_id"};
  const ProtocolCommandRaw answer = co_await runCommand(id, command);
  if (answer.code != 0) throw ProtocolConnectException("get_root_id", answer.code);
  co_return QString::fromStdString(answer.text);
}

Task<std::vector<RemoteFolder>> DriveAddRepository::listFolders(int id, QString parentId) const {
  const ProtocolCommand command{
      "list", JsonOf({{"id", parentId.toStdString()}, {"folder_only", true}}).ToText(),
      kListingCapacity};
  const ProtocolCommandRaw answer = co_await runCommand(id, command);
  if (answer.code != 0) throw ProtocolConnectException("list", answer.code);
  auto job = [text = answer.text] { return parseRemoteFolders(text); };
  co_return co_await runOnWorker(std::move(job));
}

Task<> DriveAddRepository::destroy(int id) const {
  if (id <= 0) co_return;
  try {
    co_await bounded("PROTOCOL_DESTROY", calls.destroy(id));
  } catch (const std::exception& error) {
    TsLog::w("ipc", "PROTOCOL_DESTROY 실패", error);
  }
}

Task<bool> DriveAddRepository::probeService() const {
  const DriveAddRepository self = *this;
  for (int attempt = 1; attempt <= kProbes; ++attempt) {
    try {
      co_await withTimeout(self.clock_, self.probeLimit, self.calls.probe());
      co_return true;
    } catch (const TimeoutException&) {
      const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(self.probeLimit);
      TsLog::d("ipc", QString("서비스 프로브 무응답(%1s, %2/%3)")
                          .arg(seconds.count())
                          .arg(attempt)
                          .arg(kProbes));
    } catch (const std::exception& error) {
      TsLog::d("ipc", "서비스 프로브가 예외로 답했다 — 살아 있다고 본다", error);
      co_return true;
    }
  }
  TsLog::w("ipc", "서비스 프로브 3회 전부 무응답 — 채널 B 워커가 말랐다(backend #10)");
  co_return false;
}

}  // namespace ui
