// Answers that no server of ours gives.
#include <gmock/gmock.h>
#include <sys/socket.h>

#include <atomic>

#include "common/text.h"
#include "connectors/tests/fake/socket_server.h"
#include "connectors/webdav/tests/apache_storage.h"

namespace test {
namespace {

using Item = Connection::Item;

constexpr char kFolder[] = "<D:resourcetype><D:collection/></D:resourcetype>";

std::string Listed(const std::string& href, const std::string& properties) {
  return "<D:response><D:href>" + href + "</D:href><D:propstat><D:prop>" + properties +
         "</D:prop></D:propstat></D:response>";
}

// Serves the files that `content` has by their paths, and lists them as `properties` say. It fails
// to make any other file.
class OddServer : public testing::Test {
 protected:
  void Serve(int socket) {
    std::string request, line;
    while (fake::ReadLine(socket, request)) {
      size_t length = 0;
      while (fake::ReadLine(socket, line) && !line.empty()) {
        const size_t value = std::string_view("Content-Length: ").size();
        if (line.starts_with("Content-Length: ")) length = std::stoul(line.substr(value));
      }
      std::string body(length, '\0');
      if (length > 0) recv(socket, body.data(), length, MSG_WAITALL);
      const std::vector<std::string> words = tokenize(request, ' ');
      const std::string answer = Answer(words.at(0), words.at(1));
      if (!fake::WriteAll(socket, answer)) return;
      sent_ += answer.size();
    }
  }

  std::string Answer(const std::string& method, const std::string& path) const {
    if (method == "PROPFIND") return Body("207 Multi-Status", List(path));
    if (method == "HEAD" && !knows_head_) return Body("405 Method Not Allowed", "");
    if (!content_.contains(path)) return Body("500 Internal Server Error", "");
    const std::string& content = content_.at(path);
    if (packs_ && method == "GET")
      return Chunked(std::string(5000, 'p'), "Content-Encoding: gzip\r\n");
    const std::string whole = tells_lengths_ ? Body("200 OK", content) : Chunked(content);
    return method == "HEAD" ? whole.substr(0, whole.find("\r\n\r\n") + 4) : whole;
  }

  static std::string Body(const std::string& status, const std::string& body) {
    return "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\n\r\n" + body;
  }

  static std::string Chunked(const std::string& body, const std::string& header = "") {
    const std::string chunk =
        body.empty() ? "" : string_format("%zx\r\n", body.size()) + body + "\r\n";
    return "HTTP/1.1 200 OK\r\n" + header + "Transfer-Encoding: chunked\r\n\r\n" + chunk +
           "0\r\n\r\n";
  }

  std::string List(const std::string& path) const {
    std::string items = properties_.contains(path) ? "" : Listed(href_base_ + "/", kFolder);
    for (const auto& [file, properties] : properties_) {
      if (file.starts_with(path)) items += Listed(href_base_ + file, properties);
    }
    return "<D:multistatus xmlns:D=\"DAV:\">" + items + "</D:multistatus>";
  }

  std::map<std::string, std::string> content_, properties_;
  std::string href_base_;
  std::atomic<bool> knows_head_ = true, tells_lengths_ = true, packs_ = false;
  std::atomic<size_t> sent_ = 0;
  const fake::SocketServer server_{[this](int socket) { Serve(socket); }};
  const std::string url_ = "http://127.0.0.1:" + std::to_string(server_.port());
};

TEST_F(OddServer, TheFileItselfTellsItsSizeWhereTheListingDoesNot) {
  content_ = {{"/empty", ""}, {"/made", "made on demand"}, {"/short", "more than was told"}};
  properties_ = {
      {"/empty", ""}, {"/made", ""}, {"/short", "<D:getcontentlength>3</D:getcontentlength>"}};
  for (const auto& [knows_head, tells_lengths] :
       {std::pair{true, true}, {false, true}, {true, false}}) {
    knows_head_ = knows_head;
    tells_lengths_ = tells_lengths;
    Connection c(WebDavDrive(url_));
    ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
    EXPECT_EQ(c.Content(c.Child(c.Root(), "made")), "made on demand");
    EXPECT_EQ(c.Child(c.Root(), "empty").size, 0);

    Item file = c.Child(c.Root(), "short");
    EXPECT_EQ(std::exchange(file.size, 0), 3);
    std::string data;
    EXPECT_EQ(c.Read(file, 0, 3, &data), AERROR::SUCCESS);
    ASSERT_EQ(c.Info(&file), AERROR::SUCCESS) << "as a drive asks when a read tells another size";
    EXPECT_EQ(c.Content(file), "more than was told");
    EXPECT_EQ(c.Child(c.Root(), "short").size, file.size) << "a listing doesn't set it back";
  }
}

TEST_F(OddServer, AFileThatCannotBeMadeClosesNoFolderAndNoneIsReadForItsLength) {
  content_ = {{"/large", std::string(64 << 20, 'x')}};
  properties_ = {{"/large", ""}, {"/broken", ""}};
  knows_head_ = false;
  Connection c(WebDavDrive(url_));
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  EXPECT_EQ(c.Child(c.Root(), "large").size, 64 << 20);
  EXPECT_LT(sent_, 1 << 20);
  Item broken = c.Child(c.Root(), "broken");
  EXPECT_GT(broken.size, 0) << "or an empty copy would pass for the file";
  EXPECT_EQ(c.Info(&broken), AERROR::FAILED);

  content_["/broken"] = "mended";
  EXPECT_EQ(c.Content(c.Child(c.Root(), "broken")), "mended");
}

TEST_F(OddServer, WhatIsPackedOnTheWayIsNotTakenForTheFileThoughHeadTellsItsLength) {
  content_ = {{"/f", std::string(100'000, 'x')}};
  properties_ = {{"/f", "<D:getcontentlength>100000</D:getcontentlength>"}};
  packs_ = true;
  Connection c(WebDavDrive(url_));
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  Item file = c.Child(c.Root(), "f");
  for (int attempt = 0; attempt < 2; ++attempt) {
    std::string data;
    EXPECT_NE(c.Read(file, 0, 1000, &data), AERROR::SUCCESS);
    EXPECT_EQ(data, "");
    c.Info(&file);  // As a drive asks after a failure.
  }
}

TEST_F(OddServer, AProxyThatChangesPathsIsNamedAtTheSignIn) {
  href_base_ = "/behind";
  Connection c(WebDavDrive(url_ + "/dav"));
  EXPECT_EQ(c.Connect(), AERROR::PATH_NOT_FOUND);
  EXPECT_THAT(c.log(), testing::HasSubstr("by another path [/behind/]"));
}

}  // namespace
}  // namespace test
