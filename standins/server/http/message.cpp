#include "standins/server/http/message.h"

#include <algorithm>
#include <regex>

#include "common/json_of.h"
#include "common/text.h"

namespace server {
namespace {

std::string DecodeFormText(std::string text) {
  std::ranges::replace(text, '+', ' ');
  return URLDecode(text);
}

std::string EscapeMarkup(std::string text) {
  for (const auto& [character, name] :
       {std::pair{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}}) {
    replace_all(text, character, name);
  }
  return text;
}

std::string LinkAddresses(const std::string& markup) {
  static const std::regex address("https://[^ ,()\n]+");
  return std::regex_replace(markup, address, "<a href=\"$&\" target=_blank>$&</a>");
}

Response MarkupPage(const std::string& markup) {
  return {200,
          {{"Content-Type", "text/html; charset=utf-8"},
           {"Content-Security-Policy", "default-src 'none'; frame-ancestors 'none'"},
           {"X-Frame-Options", "DENY"}},
          "<!DOCTYPE html><title>Tessara</title>" + markup};
}

}  // namespace

std::string Fields::Get(const std::string& name) const {
  const auto found = find(name);
  return found == end() ? "" : found->second;
}

Fields ParseForm(std::string_view text) {
  Fields fields;
  for (const std::string& pair : tokenize(text, '&')) {
    const size_t equals = pair.find('=');
    if (equals == pair.npos) continue;
    fields[DecodeFormText(pair.substr(0, equals))] = DecodeFormText(pair.substr(equals + 1));
  }
  return fields;
}

std::string EncodeForm(const Fields& fields) {
  std::string text;
  for (const auto& [name, value] : fields) {
    text += (text.empty() ? "" : "&") + name + "=" + URLEncode(value, /*encode_slash=*/true);
  }
  return text;
}

JsonObject Request::Json() const {
  std::optional<JsonObject> value = JsonObject::Parse(body);
  if (!value || !value->IsObject()) throw Response::Error(400, "The body is no JSON object.");
  return std::move(*value);
}

Response Response::Json(const JsonObject& value, int status) {
  return {status, {{"Content-Type", "application/json"}}, value.ToText()};
}

Response Response::Error(int status, const std::string& reason) {
  return Json(JsonOf({{"error", reason}}), status);
}

Response Response::Page(const std::string& plain_text, int status) {
  return {status, {{"Content-Type", "text/plain; charset=utf-8"}}, plain_text};
}

Response Response::Guide(const std::string& advice, const std::string& plain_text) {
  return MarkupPage("<pre>" + LinkAddresses(EscapeMarkup(advice)) + EscapeMarkup(plain_text) +
                    "</pre>\n");
}

Response Response::Question(const std::string& plain_text, const std::string& button,
                            const std::string& path, const Fields& answer) {
  std::string page =
      "<pre>" + EscapeMarkup(plain_text) + "</pre><form method=post action=\"" + path + "\">";
  for (const auto& [name, value] : answer) {
    page += "<input type=hidden name=\"" + name + "\" value=\"" + EscapeMarkup(value) + "\">";
  }
  return MarkupPage(page + "<button>" + EscapeMarkup(button) + "</button></form>\n");
}

Response Response::Redirect(const std::string& url) { return {302, {{"Location", url}}}; }

std::string Response::ToBytes() const {
  // The pages repeat what a request has said, so no browser may take one for markup.
  std::string bytes = string_format(
      "HTTP/1.1 %d \r\nConnection: close\r\nCache-Control: no-store\r\n"
      "X-Content-Type-Options: nosniff\r\n",
      status);
  if (status != 204) bytes += "Content-Length: " + std::to_string(body.size()) + "\r\n";
  for (const auto& [name, value] : headers) bytes += name + ": " + value + "\r\n";
  return bytes + "\r\n" + body;
}

bool IsRequestLine(std::string_view line) {
  return line.ends_with(" HTTP/1.1") || line.ends_with(" HTTP/1.0");
}

std::optional<Request> ParseHead(std::string_view head) {
  const std::vector<std::string> lines = tokenize(head, '\n', Trimmed);
  if (lines.empty() || head.find('\0') != head.npos) return std::nullopt;
  const std::vector<std::string> words = tokenize(lines.front(), ' ');
  if (words.size() != 3 || !words[1].starts_with('/')) return std::nullopt;

  const size_t mark = words[1].find('?');
  Request request{.method = words[0], .path = words[1].substr(0, mark)};
  if (mark != std::string::npos) request.query = ParseForm(words[1].substr(mark + 1));
  for (auto line = lines.begin() + 1; line != lines.end(); ++line) {
    const size_t colon = line->find(':');
    if (colon == line->npos) return std::nullopt;
    // A repeated header is a list, which as a length or a token is then refused.
    std::string& value = request.headers[AsciiLower(line->substr(0, colon))];
    value += (value.empty() ? "" : ", ") + Trimmed(line->substr(colon + 1));
  }
  return request;
}

}  // namespace server
