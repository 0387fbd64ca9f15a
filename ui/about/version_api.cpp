#include "ui/about/version_api.h"

#include <array>

#include "platform/system.h"
#include "ui/auth/auth_api.h"
#include "ui/desktop/desktop.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

std::optional<std::array<qint64, 3>> partsOf(const QString& version) {
  const QStringList pieces = version.split('.');
  std::array<qint64, 3> parts;
  for (int i = 0; i < 3; ++i) {
    bool is_number = false;
    parts[i] = pieces.value(i).toLongLong(&is_number);
    if (!is_number || parts[i] < 0) return std::nullopt;
  }
  return parts;
}

QString webAddressOf(const JsonObject& answer, const char* name) {
  const QString address = textOrEmpty(answer, name);
  return isWebAddress(address) ? address : QString();
}

}  // namespace

bool isNewerVersion(const QString& candidate, const QString& current) {
  const auto offered = partsOf(candidate), running = partsOf(current);
  return offered && running && *offered > *running;
}

QString VersionCheck::toString() const {
  return "VersionCheck(" + version + ", beta: " + boolText(beta) + ", force: " + boolText(force) +
         ")";
}

QString CurrentBuildInfo::toString() const {
  return "CurrentBuildInfo(beta: " + boolText(beta) + ")";
}

VersionApi::VersionApi(QString apiServer, AppRequestClient client)
    : api_server_(std::move(apiServer)), client_(std::move(client)) {}

Task<JsonObject> VersionApi::getJson(QString name, HttpFields query, QString guid, QString token,
                                     QString label) const {
  HttpRequest request;
  request.url = api_server_ + "/api/v1/version/" + kProductWord + "/" + name + "/";
  request.query = query;
  request.query.emplace_back("os", "osx_x86_64");
  request.query.emplace_back("osver", QString::fromStdString(platform::SystemVersion()));
  request.headers = accountHeaders(guid, token);
  try {
    const HttpResponse response = co_await client_.send(request);
    JsonObject body = response.json();
    const qint64 code = integerOf(body, "code").value_or(0);
    if (code < 400) co_return body.IsObject() ? body : JsonObject();
    TsLog::w("ui", label + " 본문이 code=" + QString::number(code) + " 다");
  } catch (...) {
    const std::optional<int> status = httpStatusOf(std::current_exception());
    if (status) {
      TsLog::w("ui", label + " 조회가 HTTP " + QString::number(*status) + " 를 받았다");
    } else {
      TsLog::w("ui", label + " 요청이 실패했다", std::current_exception());
    }
  }
  co_return JsonObject();
}

Task<std::optional<VersionCheck>> VersionApi::latest(QString version, QString guid,
                                                     bool includeBeta, QString token) const {
  if (version.isEmpty() || token.isEmpty()) co_return std::nullopt;
  const HttpFields query = {{"include_beta", boolText(includeBeta)}, {"version", version}};
  const JsonObject answer = co_await getJson("latest", query, guid, token, "최신 버전");
  const std::optional<QString> newest = textOf(answer, "version");
  if (!newest) co_return std::nullopt;
  const bool names_force_update = memberOf(answer, "force_update").IsValid();
  VersionCheck check{.version = *newest,
                     .build = looseTextOf(answer, "build"),
                     .downloadUrl = webAddressOf(answer, "download_url"),
                     .releaseNoteUrl = webAddressOf(answer, "release_note_url"),
                     .beta = looseBoolOf(answer, "is_beta"),
                     .force = looseBoolOf(answer, names_force_update ? "force_update" : "force")};
  co_return check;
}

Task<std::optional<CurrentBuildInfo>> VersionApi::currentInfo(QString version, QString guid,
                                                              QString token) const {
  if (version.isEmpty() || token.isEmpty()) co_return std::nullopt;
  const JsonObject answer = co_await getJson(version, HttpFields(), guid, token, "현재 빌드 정보");
  if (!answer.IsValid()) co_return std::nullopt;
  CurrentBuildInfo info{looseBoolOf(answer, "is_beta"), webAddressOf(answer, "release_note_url")};
  co_return info;
}

}  // namespace ui
