#include "ui/about/update_checker.h"

#include <QPointer>

#include "ui/log/ts_log.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

template <class T>
Task<std::optional<T>> soonOrNever(Clock& clock, std::function<Task<T>()> source) {
  try {
    co_return co_await withTimeout(clock, std::chrono::seconds(5), source());
  } catch (...) {  // The check goes on without it.
  }
  co_return std::nullopt;
}

QString summary(const UpdateCheckResult& result) {
  if (const auto* offer = std::get_if<UpdateOffer>(&result)) {
    return "최신 " + offer->latest + (offer->beta ? " 베타" : "") +
           " 강제=" + boolText(offer->force);
  }
  const auto* same = std::get_if<UpToDate>(&result);
  return same ? "최신 " + same->current : "알 수 없음";
}

}  // namespace

Task<UpdateCheckResult> UpdateChecker::check(bool manual) {
  UpdateCheckResult result = co_await decide(manual);
  TsLog::m("ui", QString("업데이트 확인(%1): ").arg(manual ? "수동" : "자동") + summary(result));
  co_return result;
}

Task<UpdateCheckResult> UpdateChecker::decide(bool manual) {
  const QPointer alive(this);
  const QString token = needs_.token().value_or(""), running = needs_.version;
  if (token.isEmpty() || running.isEmpty()) co_return UpdateUnknown();
  const Info info = co_await currentInfo();
  if (!alive) co_return UpdateUnknown();
  const bool runs_beta = info && info->beta;
  const std::optional<AgentSettings> settings = co_await soonOrNever(needs_.clock, needs_.settings);
  if (!alive || (!manual && settings && !settings->autoUpdate && !runs_beta)) {
    co_return UpdateUnknown();
  }
  const QString guid = co_await guidOrEmpty();
  if (!alive) co_return UpdateUnknown();
  const bool with_beta = runs_beta || (settings && settings->betaUpdate);
  const auto latest = co_await needs_.api.latest(running, guid, with_beta, token);
  if (!latest) co_return UpdateUnknown();

  UpdateCheckResult result;
  const bool skipped =
      !manual && !latest->force && settings && settings->skipVersion == latest->version;
  if (!isNewerVersion(latest->version, running)) {
    result = UpToDate{running};
  } else if (!skipped && !latest->downloadUrl.isEmpty()) {
    result = UpdateOffer{latest->version,        running,      latest->downloadUrl,
                         latest->releaseNoteUrl, latest->beta, latest->force};
  }
  co_return result;
}

Task<std::optional<CurrentBuildInfo>> UpdateChecker::currentInfo() {
  const std::optional<QString> token = needs_.token();
  if (!token) return readyTask(Info());
  if (info_) return info_->wait();
  const Completer<Info> lookup = info_.emplace();
  completeWith(lookup, fetchInfo(*token));
  return lookup.wait();
}

Task<UpdateChecker::Info> UpdateChecker::fetchInfo(QString token) {
  const QPointer alive(this);
  const QString guid = co_await guidOrEmpty();
  if (!alive) co_return std::nullopt;
  Info info = co_await needs_.api.currentInfo(needs_.version, guid, token);
  if (alive && !info) info_.reset();
  co_return info;
}

Task<QString> UpdateChecker::guidOrEmpty() {
  if (!guid_.isEmpty()) co_return QString(guid_);
  const QPointer alive(this);
  const std::optional<QString> guid = co_await soonOrNever(needs_.clock, needs_.deviceGuid);
  if (alive && guid) guid_ = *guid;
  co_return guid.value_or("");
}

}  // namespace ui
