// Requests as a fake sees them, and the answers it gives.
#pragma once

#include <cstdint>
#include <ctime>
#include <map>
#include <string>
#include <vector>

#include "connectors/tests/fake/json.h"

namespace fake {

using Fields = std::map<std::string, std::string>;

struct FormPart {
  std::string name;
  std::string file_name;
  std::string content;
};

struct Request {
  std::string method;
  std::string origin;  // "http://127.0.0.1:port" as the client addressed us; for links in answers
  std::string path;    // still percent-encoded
  Fields query;        // decoded
  Fields headers;      // names in lower case
  std::string body;
  std::vector<std::string> args;  // what the route's placeholders matched, decoded
  bool waited_enough = false;     // see Response::Pending

  // Both give "" for what is absent. Header names may have any capitals.
  std::string Header(const std::string& name) const;
  std::string Query(const std::string& name) const;
  // The query argument as a number.
  std::int64_t Number(const std::string& name, std::int64_t when_absent = 0) const;
  Value BodyJson() const { return Parse(body); }
  // The parts of a multipart body, in order.
  std::vector<FormPart> Parts() const;
};

// A handler returns one, or throws one to refuse from deep inside.
struct Response {
  int status = 200;
  Fields headers = {};
  std::string body = {};  // for HEAD only its length is sent
  bool pending = false;

  static Response Json(const Value& value, int status = 200);
  static Response Xml(const std::string& elements, int status = 200);
  static Response Redirect(const std::string& url);
  // 200, 206 or 416, as the request's "Range" header asks.
  static Response Content(const Request& request, const std::string& bytes);
  // For long polls: no answer yet. The handler runs again whenever the tree changes, and with
  // `waited_enough` set after Service::EndLongPolls.
  static Response Pending() { return {.pending = true}; }

  Response With(const std::string& header, const std::string& value) &&;
};

std::string Encode(const std::string& text);  // percent-encoding, "/" included
std::string Decode(const std::string& text);  // "+" stays
Fields ParseQuery(const std::string& text);   // also for form-encoded bodies
std::string Lower(std::string text);
std::string Md5(const std::string& bytes);                              // 16 bytes
std::string Sha1(const std::string& bytes);                             // in hexadecimal
std::string Element(const std::string& name, const std::string& text);  // XML, the text escaped
std::string IsoTime(std::time_t time);                                  // 2024-03-10T09:30:00Z
std::string HttpTime(std::time_t time);  // Sun, 10 Mar 2024 09:30:00 GMT
// Reads "Z" and numeric zones, drops fractions; -1 for anything else.
std::time_t ParseIsoTime(const std::string& text);

}  // namespace fake
