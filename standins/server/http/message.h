// HTTP requests and answers, apart from any socket. A connection carries one of each.
#pragma once

#include <sys/types.h>

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/json_object.h"

namespace server {

// Names with their values; a missing one reads as empty.
struct Fields : std::map<std::string, std::string> {
  using map::map;
  std::string Get(const std::string& name) const;
};

// The form encoding of queries and bodies.
Fields ParseForm(std::string_view text);
std::string EncodeForm(const Fields& fields);

struct Request {
  // The body, which must be a JSON object; else throws a 400.
  JsonObject Json() const;

  std::string method;
  std::string path;  // Still percent-encoded.
  Fields query;
  Fields headers;  // Names in lower case.
  std::string body;
  std::string argument;       // What the "{}" of the route stands for.
  std::optional<uid_t> user;  // Whose program asks, if it runs on this machine.
  bool encrypted = false;
};

// A handler returns one, or throws one to refuse from deep inside.
struct Response {
  static Response Json(const JsonObject& value, int status = 200);
  static Response Error(int status, const std::string& reason);
  static Response Page(const std::string& plain_text, int status = 200);
  // A page whose `advice` is this program's own: what begins with "https://" there can be clicked.
  static Response Guide(const std::string& advice, const std::string& plain_text);
  // A page with one button, which posts `answer` to `path`. No other page can press it.
  static Response Question(const std::string& plain_text, const std::string& button,
                           const std::string& path, const Fields& answer);
  static Response Redirect(const std::string& url);

  std::string ToBytes() const;

  int status = 200;
  Fields headers;
  std::string body;
};

bool IsRequestLine(std::string_view line);

// The request line and the header lines, without the empty line. Nothing when they are malformed.
std::optional<Request> ParseHead(std::string_view head);

}  // namespace server
