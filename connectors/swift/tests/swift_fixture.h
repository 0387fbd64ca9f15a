#pragma once

#include <gmock/gmock.h>

#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

#include "common/crypto.h"
#include "common/folder_content.h"
#include "common/http/curl_impl.h"
#include "common/http/http_status.h"
#include "common/text.h"
#include "connectors/swift/tests/swift_storage.h"
#include "tests/servers/fault_proxy.h"
#include "tests/support/support.h"

namespace test {

// A connection through the fault proxy, and an empty container of the test's own. The server gives
// three names a page, and takes no object of two segments' size.
class SwiftFixture : public testing::Test {
 public:
  static void SetUpTestSuite() {
    setenv("TS_RETRY_SECOND_MS", "1", true);
    setenv("TS_SWIFT_SEGMENT_SIZE", std::to_string(kSegment).c_str(), true);
    server_.emplace(ServerKind::kSwift,
                    ServerOptions{{"PAGE", "3"}, {"MAX", std::to_string(kSegment + 1000)}});
  }
  static void TearDownTestSuite() { server_.reset(); }

 protected:
  using Item = Connection::Item;
  using Texts = std::vector<std::string>;
  static constexpr long long kSegment = 1 << 20;

  void SetUp() override {
    ASSERT_EQ(c_.Connect(), AERROR::SUCCESS);
    top_ = c_.MakeFolder(c_.Root(), container_);
  }

  // The record of an item in the container; a folder's path ends in "/".
  Item At(const std::string& path, long long size = 0) const {
    const unsigned attr = path.ends_with('/') ? kAttrFolder : kAttrFile;
    return {{.id = top_.id + path, .attr = attr, .size = size}};
  }

  static Item WithContent(Item folder) {
    folder.attr |= kAttrWithContent;
    return folder;
  }

  // Puts an object into the container as another program would.
  void Store(const std::string& name, const std::string& content,
             const CURLImpl::Headers& headers = {}) {
    EXPECT_TRUE(Direct("PUT", top_.id + name, content, headers).Succeeded()) << name;
  }
  void StorePlaceholder(const std::string& name) {
    Store(name, "", {{"Content-Type", "application/directory"}});
  }
  void Remove(const std::string& name) {
    EXPECT_TRUE(Direct("DELETE", top_.id + name).Succeeded()) << name;
  }
  std::string Stored(const std::string& name) {
    return std::string(Direct("GET", top_.id + name).Body());
  }

  // The names of all objects in the container, or in the one whose name goes on with `suffix`.
  Texts Objects(const std::string& suffix = {}) {
    Texts names;
    while (true) {
      const _CURLRTN page =
          Direct("GET", container_ + suffix, {}, {}, names.empty() ? "" : names.back());
      if (page.status != http::kOk) return names;
      for (const std::string& name : split(std::string(page.Body()), "\n")) names.push_back(name);
    }
  }

  // Lets `requests` pass, and spoils the next.
  void FailAfter(size_t requests, const std::string& fault) {
    Texts faults(requests, "ok");
    faults.push_back(fault);
    proxy_.Script(faults);
  }

  // The methods of the requests that `step` sends.
  Texts Sent(const std::function<void()>& step) {
    const size_t before = proxy_.Requests().size();
    step();
    Texts lines = proxy_.Requests();
    lines.erase(lines.begin(), lines.begin() + before);
    for (std::string& line : lines)
      line = line.starts_with("GET /auth") ? "sign-in" : line.substr(0, line.find(' '));
    return lines;
  }

  inline static std::optional<Server> server_;
  FaultProxy proxy_{server_->port()};
  Connection c_{SwiftDrive(proxy_.Url("http"))};
  const std::string container_ = "c " + NewUUID();
  Item top_;

 private:
  static _CURLRTN Direct(const std::string& method, const std::string& path,
                         const std::string& body = {}, const CURLImpl::Headers& headers = {},
                         const std::string& marker = {}) {
    CURLImpl curl;
    curl.SetURL(server_->Url("http") + "/auth/v1.0");
    curl.AddHeader("X-Auth-User", kSwiftUser);
    curl.AddHeader("X-Auth-Key", kServerPassword);
    const _CURLRTN grant = curl.PerformGet();
    curl.Clear();
    curl_easy_setopt(curl.GetCURL(), CURLOPT_PATH_AS_IS, 1L);
    curl.SetURL(grant.Header("X-Storage-Url") + "/" + URLEncode(path, false));
    curl.SetRequest(method);
    curl.AddHeader("X-Auth-Token", grant.Header("X-Auth-Token"));
    for (const auto& [name, value] : headers) curl.AddHeader(name, value);
    if (!marker.empty()) curl.AddQuery("marker", marker);
    return method == "PUT" ? curl.PerformPost(body) : curl.PerformGet();
  }
};

}  // namespace test
