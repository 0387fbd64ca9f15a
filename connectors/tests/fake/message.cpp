#include "connectors/tests/fake/message.h"

#include <event2/http.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include <algorithm>
#include <cinttypes>
#include <cstdlib>
#include <sstream>

#include "common/crypto.h"

namespace fake {
namespace {

std::string Lookup(const Fields& fields, const std::string& name) {
  const auto found = fields.find(name);
  return found == fields.end() ? "" : found->second;
}

// The text between `before` and the next `after` (or the end); "" without `before`.
std::string Between(const std::string& text, const std::string& before, const std::string& after) {
  const size_t found = text.find(before);
  if (found == std::string::npos) return "";
  const size_t start = found + before.size();
  return text.substr(start, text.find(after, start) - start);
}

std::string Take(char* allocated) {
  std::string text = allocated;
  std::free(allocated);
  return text;
}

std::string FormatTime(std::time_t time, const char* format) {
  std::tm fields;
  char text[64];
  return {text, std::strftime(text, sizeof text, format, gmtime_r(&time, &fields))};
}

}  // namespace

std::string Request::Header(const std::string& name) const { return Lookup(headers, Lower(name)); }

std::string Request::Query(const std::string& name) const { return Lookup(query, name); }

std::int64_t Request::Number(const std::string& name, std::int64_t when_absent) const {
  return Query(name).empty() ? when_absent : std::stoll(Query(name));
}

std::vector<FormPart> Request::Parts() const {
  std::string boundary = Between(Header("Content-Type"), "boundary=", ";");
  std::erase(boundary, '"');
  const std::string separator = "\r\n--" + boundary;
  std::vector<FormPart> parts;
  for (size_t start = body.find("--" + boundary); start != std::string::npos;) {
    const size_t head_end = body.find("\r\n\r\n", start);
    const size_t end = body.find(separator, head_end);
    if (end == std::string::npos) break;
    const std::string head = body.substr(start, head_end - start);
    parts.push_back({Between(head, " name=\"", "\""), Between(head, "filename=\"", "\""),
                     body.substr(head_end + 4, end - head_end - 4)});
    start = end + separator.size();
  }
  return parts;
}

Response Response::Json(const Value& value, int status) {
  return {status, {{"Content-Type", "application/json"}}, ToText(value)};
}

Response Response::Xml(const std::string& elements, int status) {
  return {status,
          {{"Content-Type", "application/xml"}},
          R"(<?xml version="1.0" encoding="utf-8"?>)" + elements};
}

Response Response::Redirect(const std::string& url) { return {302, {{"Location", url}}}; }

Response Response::Content(const Request& request, const std::string& bytes) {
  const Fields binary = {{"Content-Type", "application/octet-stream"}, {"Accept-Ranges", "bytes"}};
  std::uint64_t first = 0;
  std::uint64_t last = UINT64_MAX;
  const std::string range = request.Header("Range");
  if (std::sscanf(range.c_str(), "bytes=%" SCNu64 "-%" SCNu64, &first, &last) < 1 || last < first) {
    return {200, binary, bytes};
  }
  const std::string total = std::to_string(bytes.size());
  if (first >= bytes.size()) return {416, {{"Content-Range", "bytes */" + total}}};
  last = std::min<std::uint64_t>(last, bytes.size() - 1);
  return Response{206, binary, bytes.substr(first, last - first + 1)}.With(
      "Content-Range", "bytes " + std::to_string(first) + "-" + std::to_string(last) + "/" + total);
}

Response Response::With(const std::string& header, const std::string& value) && {
  headers[header] = value;
  return std::move(*this);
}

std::string Encode(const std::string& text) { return Take(evhttp_encode_uri(text.c_str())); }

std::string Decode(const std::string& text) {
  return Take(evhttp_uridecode(text.c_str(), /*decode_plus=*/0, nullptr));
}

Fields ParseQuery(const std::string& text) {
  Fields fields;
  std::istringstream pairs(text);
  for (std::string pair; std::getline(pairs, pair, '&');) {
    std::ranges::replace(pair, '+', ' ');
    const size_t equals = pair.find('=');
    fields[Decode(pair.substr(0, equals))] =
        equals == std::string::npos ? "" : Decode(pair.substr(equals + 1));
  }
  return fields;
}

std::string Md5(const std::string& bytes) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  EVP_Digest(bytes.data(), bytes.size(), digest, &length, EVP_md5(), nullptr);
  return {reinterpret_cast<const char*>(digest), length};
}

std::string Sha1(const std::string& bytes) {
  unsigned char digest[SHA_DIGEST_LENGTH];
  SHA1(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(), digest);
  return HexEncode({reinterpret_cast<char*>(digest), sizeof digest});
}

std::string Lower(std::string text) {
  for (char& letter : text) letter = static_cast<char>(std::tolower(letter & 0xff));
  return text;
}

std::string Element(const std::string& name, const std::string& text) {
  return "<" + name + ">" + Take(evhttp_htmlescape(text.c_str())) + "</" + name + ">";
}

std::string IsoTime(std::time_t time) { return FormatTime(time, "%Y-%m-%dT%H:%M:%SZ"); }

std::string HttpTime(std::time_t time) { return FormatTime(time, "%a, %d %b %Y %H:%M:%S GMT"); }

std::time_t ParseIsoTime(const std::string& text) {
  std::tm fields = {};
  const char* rest = strptime(text.c_str(), "%Y-%m-%dT%H:%M:%S", &fields);
  if (rest == nullptr) return -1;
  while (*rest == '.' || std::isdigit(*rest & 0xff)) ++rest;
  rest = strptime(rest, "%z", &fields);
  if (rest == nullptr || *rest != '\0') return -1;
  const long offset = fields.tm_gmtoff;
  return timegm(&fields) - offset;
}

}  // namespace fake
