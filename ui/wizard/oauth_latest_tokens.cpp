#include "ui/wizard/oauth_latest_tokens.h"

#include <QStringList>

#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

QString kindWithTokens(const JsonObject& value) {
  if (!value.IsObject()) return kindOf(value);
  QStringList tokens;
  if (textOf(value, "access_token")) tokens << "at";
  if (textOf(value, "refresh_token")) tokens << "rt";
  return "Map[" + tokens.join(',') + "]";
}

}  // namespace

JsonObject connectInfoWithLatestTokens(const JsonObject& record) {
  JsonObject info = memberOf(record, "connect_info");
  if (!info.IsObject()) return JsonObject::GetEmptyObject();
  if (!memberOf(info, "results").IsObject()) return info;
  const JsonObject renewed = memberOf(record, "protocol_info");
  for (const char* key : kTokenKeys) {
    if (textOf(renewed, key)) info["results"].Insert(key, renewed[key]);
  }
  return info;
}

std::optional<JsonObject> originOAuth(const JsonObject& record) {
  const JsonObject info = connectInfoWithLatestTokens(record);
  const bool oauth =
      info["results"].IsObject() ||
      (!hasMember(info, "values") && (hasMember(info, "args") || hasMember(info, "results")));
  return oauth ? std::optional(info) : std::nullopt;
}

QString describeAuthShape(const JsonObject& record) {
  const JsonObject info = memberOf(record, "connect_info");
  QString shape = ":" + kindOf(info);
  if (info.IsObject()) {
    QStringList members;
    for (const std::string& key : info.GetKeys()) {
      members << QString::fromStdString(key) + ":" +
                     (key == "results" ? kindWithTokens(info[key]) : kindOf(info[key]));
    }
    shape = "{" + members.join(',') + "}";
  }
  return "connect_info" + shape +
         " protocol_info:" + kindWithTokens(memberOf(record, "protocol_info"));
}

}  // namespace ui
