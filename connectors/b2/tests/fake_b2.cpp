#include "connectors/b2/tests/fake_b2.h"

#include <algorithm>
#include <sstream>
#include <stdexcept>

#include "common/crypto.h"
#include "common/text.h"
#include "tests/servers/server.h"

namespace fake {
namespace {

std::string Simulator() {
  static const test::Server server(test::ServerKind::kB2);
  return server.Url("http");
}

B2::Key KeyOf(const Value& answer) {
  return {answer["keyId"].asString(), answer["key"].asString()};
}

// What concerns one connection only.
bool IsOfConnection(const std::string& header) {
  return header == "connection" || header == "content-length" || header == "expect" ||
         header == "accept-encoding";
}

}  // namespace

B2::B2() : Service({"b2"}), key_(KeyOf(Ask("reset"))) { OpenRoute("", "/{*}", this, &B2::PassOn); }

Response B2::PassOn(const Request& request) {
  way_.Clear();
  way_.SetURL(Simulator() + request.path);
  way_.SetRequest(request.method);
  for (const auto& [name, value] : request.query) way_.AddQuery(name, value);
  for (const auto& [name, value] : request.headers) {
    if (!IsOfConnection(name)) way_.AddHeader(name, value);
  }
  way_.AddHeader("host", "127.0.0.1:" + std::to_string(port()));  // for the links in answers
  std::string body = request.body;
  if (request.path.find("/b2_list_file_") != std::string::npos) {
    Value listing = request.BodyJson();
    listing["maxFileCount"] = PageSize(listing.get("maxFileCount", 100).asUInt());
    body = ToText(listing);
  }
  const _CURLRTN answer = request.method == "POST"   ? way_.PerformPost(body)
                          : request.method == "HEAD" ? way_.PerformHead()
                                                     : way_.PerformGet();
  if (answer.code != CURLE_OK) throw std::runtime_error("the simulator of B2: " + answer.error);

  Response response = {answer.status, {}, std::string(answer.Body())};
  if (request.method == "HEAD") response.body.resize(std::stoul(answer.Header("Content-Length")));
  for (const std::string& line : tokenize(*answer.headers, '\n')) {
    const std::string name = line.substr(0, line.find(':'));
    if (name.size() < line.size() && !IsOfConnection(Lower(name))) {
      response.headers[name] = answer.Header(name);
    }
  }
  return response;
}

Value B2::Ask(const std::string& call, const Fields& query, const std::string& body) {
  const auto lock = tree().Lock();
  way_.Clear();
  way_.SetURL(Simulator() + "/test/" + call);
  for (const auto& [name, value] : query) way_.AddQuery(name, value);
  const _CURLRTN answer = way_.PerformPost(body);
  if (!answer.Succeeded()) throw std::runtime_error("the simulator of B2 refuses " + call);
  return Parse(std::string(answer.Body()));
}

B2::Key B2::MakeKey(const std::vector<std::string>& buckets, const std::string& prefix) {
  Value names = Array();
  for (const std::string& name : buckets) names.append(name);
  return KeyOf(Ask(
      "key", {},
      ToText(Object({{"buckets", names}, {"prefix", prefix.empty() ? Value() : Value(prefix)}}))));
}

void B2::Put(const std::string& name, const std::string& content) {
  Ask("put", {{"name", name}}, content);
}

std::vector<B2::Version> B2::Versions() {
  std::vector<Version> versions;
  for (const Value& version : Ask("versions")) {
    versions.push_back({version["name"].asString(), version["action"].asString(),
                        Base64Decode(version["content"].asString()).value()});
  }
  return versions;
}

std::vector<std::string> B2::Contents(const std::string& name) {
  std::vector<std::string> contents;
  for (Version& version : Versions()) {
    if (version.name == name) contents.push_back(std::move(version.content));
  }
  return contents;
}

std::vector<std::string> B2::Names() {
  std::vector<std::string> names;
  for (const Version& version : Versions()) {
    if (names.empty() || names.back() != version.name) names.push_back(version.name);
  }
  return names;
}

size_t B2::UnfinishedFiles() { return std::ranges::count(Versions(), "start", &Version::action); }

}  // namespace fake
