#include "ui/drives/fskit_status.h"

#include <QRegularExpression>
#include <algorithm>

#include "common/control/result_codes.h"
#include "platform/system_values.h"
#include "ui/ffi/bindings.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

constexpr std::chrono::seconds kTimeout(10);

// A value of an enumeration, as the service writes it and as the log does.
struct Word {
  const char* wire;
  const char* name;
};

constexpr Word kEffective[] = {
    {"fskit", "fskit"}, {"fuse", "fuse"}, {"unavailable", "unavailable"}, {"unknown", "unknown"}};
constexpr Word kOnboarding[] = {{"none", "none"},
                                {"enable_extension", "enableExtension"},
                                {"not_registered", "notRegistered"},
                                {"unknown", "unknown"}};
constexpr Word kReasons[] = {
    {"server_unreachable", "serverUnreachable"}, {"sign_in_rejected", "signInRejected"},
    {"stale_mount_record", "staleMountRecord"},  {"extension_start_failed", "extensionStartFailed"},
    {"mount_timeout", "mountTimeout"},           {"two_factor_required", "twoFactorRequired"}};

template <class Enum, size_t kCount>
std::optional<Enum> fromWire(const Word (&words)[kCount], const QString& text) {
  for (size_t i = 0; i < kCount; ++i) {
    if (text == words[i].wire) return static_cast<Enum>(i);
  }
  return std::nullopt;
}

FskitStatusAnswer askService() {
  const Ts3ApiBindings api;
  if (!api.library.find("TS3_FSKIT_STATUS")) return {FskitStatusAnswer::kNoFunction};
  std::string text(4096, '\0');
  int length = static_cast<int>(text.size());
  int code = api.TS3_FSKIT_STATUS(text.data(), &length);
  if (code == ret_code::kBufferTooSmall && length > std::ssize(text)) {
    text.assign(++length, '\0');
    code = api.TS3_FSKIT_STATUS(text.data(), &length);
  }
  text.resize(code == 0 ? std::clamp<int>(length, 0, static_cast<int>(text.size())) : 0);
  return {code, text};
}

FskitStatusResult read(const FskitStatusAnswer& answer) {
  if (answer.code == FskitStatusAnswer::kNoFunction) {
    TsLog::m("ipc", "fskit_status: 함수 없음 — 옛 백엔드로 본다");
    return {.kind = FskitStatusResult::kMissing};
  }
  if (answer.code != 0) {
    const QString reason = "rc=" + QString::number(answer.code);
    TsLog::w("ipc", "fskit_status: " + reason);
    return FskitStatusResult::failed(reason);
  }
  const FskitStatusResult status = parseFskitStatus(answer.text);
  if (status.kind == FskitStatusResult::kFailed) {
    TsLog::w("ipc", "fskit_status: 해석 실패 (" + status.reason + ")");
  } else {
    TsLog::m("ipc", QString("fskit_status: effective=%1 onboarding=%2")
                        .arg(kEffective[static_cast<int>(status.effective)].name,
                             kOnboarding[static_cast<int>(status.onboarding)].name));
  }
  return status;
}

struct StatusCache {
  FskitStatusSource query;
  std::optional<FskitStatusResult> cached;
  std::optional<Completer<FskitStatusResult>> pending;
};

Task<FskitStatusResult> queryAndKeep(std::shared_ptr<StatusCache> cache) {
  const FskitStatusResult status = co_await cache->query();
  cache->pending.reset();
  // In every other case the user may still switch the extension on.
  if (status.mountsThroughFskit() ||
      (status.effective == FskitEffective::fuse && status.platformSupported == false)) {
    cache->cached = status;
  }
  co_return status;
}

}  // namespace

Task<bool> usesFskit(FskitStatusSource source) {
  const FskitStatusResult status = co_await source();
  co_return status.mountsThroughFskit();
}

FskitStatusResult parseFskitStatus(const std::string& text) {
  const auto status = JsonObject::Parse(text);
  if (!status) return FskitStatusResult::failed("JSON 이 아니다");
  if (!status->IsObject()) return FskitStatusResult::failed("객체가 아니다");
  FskitStatusResult result;
  result.effective = fromWire<FskitEffective>(kEffective, textOrEmpty(*status, "effective"))
                         .value_or(FskitEffective::unknown);
  result.onboarding = fromWire<FskitOnboarding>(kOnboarding, textOrEmpty(*status, "onboarding"))
                          .value_or(FskitOnboarding::unknown);
  if ((*status)["platform_supported"].IsBool()) {
    result.platformSupported = status->BoolAt("platform_supported");
  }
  return result;
}

Task<FskitStatusAnswer> fskitStatusCall() { return runOnWorker(&askService); }

Task<FskitStatusResult> queryFskitStatus(Clock& clock,
                                         std::function<Task<FskitStatusAnswer>()> run) {
  QString reason = "timeout";
  try {
    const FskitStatusAnswer answer = co_await withTimeout(clock, kTimeout, run());
    co_return read(answer);
  } catch (const TimeoutException&) {
    TsLog::w("ipc", QString("fskit_status: %1초 안에 답이 없다").arg(kTimeout.count()));
  } catch (...) {
    reason = errorTypeName(std::current_exception());
    TsLog::w("ipc", "fskit_status: 호출 실패 (" + reason + ")");
  }
  co_return FskitStatusResult::failed(reason);
}

FskitStatusSource cachingFskitStatusSource(FskitStatusSource query) {
  return [cache = std::make_shared<StatusCache>(std::move(query))] {
    if (cache->cached) return readyTask(*cache->cached);
    if (cache->pending) return cache->pending->wait();
    const Completer<FskitStatusResult> answer = cache->pending.emplace();
    completeWith(answer, queryAndKeep(cache));
    return answer.wait();
  };
}

const char* nameOf(FsExtensionStatus status) {
  constexpr const char* kNames[] = {"ready",   "notLoaded",     "unsupportedOs",
                                    "unknown", "fskitDisabled", "fskitNotRegistered"};
  return kNames[static_cast<int>(status)];
}

std::optional<int> macosMajorOf(const QString& version_text) {
  const auto match = QRegularExpression(R"(Version (\d+)\.)").match(version_text);
  return match.hasMatch() ? std::optional(match.captured(1).toInt()) : std::nullopt;
}

FsExtensionStatus fsExtensionStatusOf() {
  const std::optional<bool> loaded = platform::IsFuseLoaded();
  if (!loaded) return FsExtensionStatus::unknown;
  if (*loaded) return FsExtensionStatus::ready;
  const auto major = macosMajorOf(
      "Version " + QString::fromStdString(platform::SysctlText("kern.osproductversion")));
  return major && *major < 14 ? FsExtensionStatus::unsupportedOs : FsExtensionStatus::notLoaded;
}

FsExtensionStatus decideConnectGate(const FskitStatusResult& status) {
  if (status.kind == FskitStatusResult::kMissing) return fsExtensionStatusOf();
  switch (status.effective) {
    case FskitEffective::fskit:
      return FsExtensionStatus::ready;
    case FskitEffective::fuse:
      return fsExtensionStatusOf();
    case FskitEffective::unavailable:
      return status.onboarding == FskitOnboarding::notRegistered
                 ? FsExtensionStatus::fskitNotRegistered
                 : FsExtensionStatus::fskitDisabled;
    case FskitEffective::unknown:
      break;
  }
  return FsExtensionStatus::unknown;
}

const char* nameOf(FskitMountFailureReason reason) {
  return kReasons[static_cast<int>(reason)].name;
}

std::optional<FskitMountFailureReason> fskitMountFailureReasonOf(const QString& text) {
  return fromWire<FskitMountFailureReason>(kReasons, text);
}

}  // namespace ui
