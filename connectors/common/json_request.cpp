#include "connectors/common/json_request.h"

_CURLRTN PerformJson(CURLImpl& curl, const char* method, const JsonObject& body) {
  if (!curl.headers().contains("Content-Type")) curl.AddHeader("Content-Type", "application/json");
  curl.SetRequest(method);
  return curl.PerformPost(body.ToText());
}

std::string ErrorTextAt(const _CURLRTN& answer, const char* path) {
  const std::optional<JsonObject> json = JsonObject::Parse(answer.Body());
  return json ? json->TextAt(path) : std::string();
}
