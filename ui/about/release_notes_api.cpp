#include "ui/about/release_notes_api.h"

#include "ui/auth/auth_api.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"

namespace ui {

ReleaseNotesApi::ReleaseNotesApi(const QString& accountsServer, AppRequestClient client)
    : list_url_(accountsServer + "/product_history/" + kProductWord + "/?app=" + kProductWord),
      client_(std::move(client)) {}

Task<ReleaseNotes> ReleaseNotesApi::fetch(QString url) const {
  if (url.isEmpty()) co_return ReleaseNotes();
  HttpRequest request;
  request.url = url;
  try {
    const HttpResponse response = co_await client_.send(request);
    auto parse = [html = response.text()] { return parseReleaseNotes(html); };
    co_return co_await runOnWorker(std::move(parse));
  } catch (...) {
    if (const std::optional<int> status = httpStatusOf(std::current_exception())) {
      TsLog::w("ui", QString("릴리즈 노트가 HTTP %1 를 받았다").arg(*status));
    } else {
      TsLog::w("ui", "릴리즈 노트를 받지 못했다", std::current_exception());
    }
  }
  co_return ReleaseNotes();
}

Task<ReleaseNotes> ReleaseNotesApi::fetchPreferring(QString url) const {
  const ReleaseNotesApi self = *this;
  ReleaseNotes notes = co_await self.fetch(url);
  if (!notes.empty()) co_return notes;
  if (!url.isEmpty()) TsLog::m("ui", "서버가 준 릴리즈 노트가 비어 있다 — 전체 목록으로 물러선다");
  co_return co_await self.fetch(self.list_url_);
}

}  // namespace ui
