#include "ui/helper/helper_server.h"

#include "common/json_of.h"
#include "ui/log/ts_log.h"

namespace ui {

JsonObject buildStatusResponse(const QStringList& titles, HelperStatus status) {
  JsonObject list = JsonObject::GetEmptyArray();
  for (const QString& title : titles) {
    list.InsertArrayItem(JsonOf({{"fb_title", title.toStdString()}}));
  }
  return JsonOf({{"op", "response_get_status_ts"},
                 {"is_init", status.isInit},
                 {"user_status", static_cast<int>(status.userStatus)},
                 {"fb_count", titles.size()},
                 {"fb_list", list}});
}

HelperServer::HelperServer(std::string path, std::function<HelperStatus()> status,
                           std::function<QStringList()> titles)
    : path_(std::move(path)), status_(std::move(status)), titles_(std::move(titles)) {}

void HelperServer::start() {
  if (closed_) throw std::logic_error("close() 한 HelperServer 는 재사용할 수 없다");
  if (handle_) return;
  const QString path = QString::fromStdString(path_);
  try {
    handle_ =
        std::make_unique<HelperServerHandle>(path_, std::bind_front(&HelperServer::handle, this));
    TsLog::m("helper", "헬퍼 서버 열림 " + path);
  } catch (const HelperSocketBusy&) {
    relaunch_suppressed_ = true;
    TsLog::w("helper",
             "다른 UI 가 헬퍼 파이프를 쥐고 있다 — 트레이 없이 진행한다 (헬퍼 자동 재실행은 이 "
             "세션에서 끈다) " +
                 path);
  } catch (const std::exception& error) {
    TsLog::w("helper", "헬퍼 소켓을 열지 못했다 — 헬퍼 연동 없이 진행한다", error);
  }
}

void HelperServer::close() {
  closed_ = true;
  handle_.reset();
}

std::optional<JsonObject> HelperServer::handle(const QString& word, const JsonObject& message) {
  if (word == "get_status_ts") return answerStatus();
  if (word == "fb_open") {
    if (message["fb_title"].IsText() && !message.TextAt("fb_title").empty()) {
      emit fbOpen(QString::fromStdString(message["fb_title"]));
    } else {
      TsLog::w("helper", "fb_open 에 fb_title 이 없다 — 버린다");
    }
  } else if (QStringList{"show", "quit", "login", "logout", "checkupdate"}.contains(word)) {
    emit op(word);
  } else {
    TsLog::d("helper", "모르는 헬퍼 op 무시: " + word);
  }
  return std::nullopt;
}

JsonObject HelperServer::answerStatus() const {
  const HelperStatus status = status_();
  const QStringList titles = titles_();
  JsonObject reply = buildStatusResponse(titles, status);
  TsLog::d("helper", QString("send op=response_get_status_ts is_init=%1 user_status=%2 fb_count=%3")
                         .arg(status.isInit ? "true" : "false")
                         .arg(static_cast<int>(status.userStatus))
                         .arg(titles.size()));
  TsLog::v("helper", "send payload=" + QString::fromStdString(reply.ToText()));
  return reply;
}

}  // namespace ui
