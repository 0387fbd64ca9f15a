#include "common/http/http_error_message.h"

#include <cstring>
#include <regex>

#include "common/json_object.h"
#include "common/text.h"

namespace http_error_message {
namespace {

constexpr unsigned long kMessageLimit = 300;

// std::regex recurses for every character of a match, so a server's text must not be long.
constexpr size_t kMostMaskedBytes = 4096;

std::string CollapseWhiteSpace(const std::string& text) {
  std::string line;
  for (const char c : text) {
    if (line.size() == kMostMaskedBytes) break;
    const bool blank = c == ' ' || (c >= '\t' && c <= '\r');
    if (!blank || !line.ends_with(' ')) line += blank ? ' ' : c;
  }
  return line;
}

std::string MaskCredentials(std::string text) {
  static const std::pair<std::regex, const char*> kMasks[] = {
      {std::regex(R"((Bearer|Basic)\s+[^\s,;"']+)", std::regex::icase), "$1 ***"},
      {std::regex(R"(((access_token|refresh_token|id_token|client_secret|api_?key|key|token|)"
                  R"(signature|sig|password)\s*[=:]\s*)[^\s&,;"']+)",
                  std::regex::icase),
       "$1***"},
      {std::regex(R"(ya29\.[A-Za-z0-9._\-]+)"), "***"},
      {std::regex(R"([A-Za-z0-9+/=_\-]{32,})"), "***"},
  };
  for (const auto& [pattern, mask] : kMasks) text = std::regex_replace(text, pattern, mask);
  return text;
}

bool IsContinuationByte(char c) { return (c & 0xC0) == 0x80; }

}  // namespace

std::string FromJsonBody(const char* body, unsigned length) {
  if (!body) return {};
  const std::optional<JsonObject> json = JsonObject::Parse({body, length});
  if (!json) return {};
  for (const char* path : {"/error/message", "/error_description", "/message"}) {
    if (std::string text = json->TextAt(path); !text.empty()) return text;
  }
  return {};
}

std::string Sanitize(std::string text, unsigned long limit) {
  text = Trimmed(MaskCredentials(CollapseWhiteSpace(text)));
  if (text.size() <= limit) return text;
  while (limit > 0 && IsContinuationByte(text[limit])) --limit;
  return text.substr(0, limit) + "...";
}

void Put(char** message, std::string text) {
  if (!message || *message) return;
  text = Sanitize(std::move(text), kMessageLimit);
  if (!text.empty()) *message = strdup(text.c_str());
}

void PutFromBody(char** message, const char* body, unsigned length) {
  Put(message, FromJsonBody(body, length));
}

}  // namespace http_error_message
