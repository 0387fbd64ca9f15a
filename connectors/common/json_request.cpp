#include "connectors/common/json_request.h"

_CURLRTN PerformJson(CURLImpl& curl, const char* method, const JsonObject& body) {
  if (!curl.headers().contains("Content-Type")) curl.AddHeader("Content-Type", "application/json");
  curl.SetRequest(method);
  return curl.PerformPost(body.ToText());
}

StatusHandlers OrCannotMake(StatusHandlers handlers) {
  handlers.insert({{http::k4xx, AERROR::CAN_NOT_MAKE}, {http::k5xx, AERROR::CAN_NOT_MAKE}});
  return handlers;
}

std::string ErrorTextAt(const _CURLRTN& answer, const char* path) {
  const std::optional<JsonObject> json = JsonObject::Parse(answer.Body());
  return json ? json->TextAt(path) : std::string();
}
