#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <utime.h>

#include <cstdlib>
#include <future>
#include <thread>

#include "common/http/backoff.h"
#include "common/learned_features.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "platform/system.h"
#include "tests/servers/fault_proxy.h"
#include "tests/support/support.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Item = Connection::Item;

Item File(const std::string& name) { return {{.id = "/" + name, .attr = kAttrFile, .name = name}}; }

// Configuration that makes Apache answer every request below `path` with `status` and `body`.
std::string Canned(const std::string& path, int status, const std::string& body) {
  return string_format("Redirect %d %s\n<Location %s>\nErrorDocument %d '%s'\n</Location>\n",
                       status, path.c_str(), path.c_str(), status, body.c_str());
}

std::string Responses(const std::string& inner) {
  return "<D:multistatus xmlns:D=\"DAV:\">" + inner + "</D:multistatus>";
}

std::string Response(const std::string& href, const std::string& inner = {}) {
  return "<D:response><D:href>" + href + "</D:href>" + inner + "</D:response>";
}

// A signed-in connection to Apache, through the fault proxy.
class WebDav : public testing::Test {
 protected:
  WebDav() { setenv("TS_RETRY_SECOND_MS", "1", true); }

  Connection& Start(ServerOptions options = {}, const std::string& path = {}) {
    options.emplace("MODULES", "alias rewrite");
    server_.emplace(ServerKind::kApache, options);
    proxy_.emplace(server_->port());
    connection_.emplace(WebDavDrive(proxy_->Url("http") + path));
    EXPECT_EQ(connection_->Connect(), AERROR::SUCCESS);
    root_ = connection_->Root();
    Sent();
    return *connection_;
  }

  // Method and path of the requests since the last call.
  std::vector<std::string> Sent() {
    std::vector<std::string> lines = proxy_->Requests();
    lines.erase(lines.begin(), lines.begin() + std::exchange(seen_, lines.size()));
    for (std::string& line : lines) line.resize(line.rfind(' '));
    return lines;
  }

  std::string OnServer(const std::string& name) const { return server_->folder() / name; }

  std::optional<Server> server_;
  std::optional<FaultProxy> proxy_;
  std::optional<Connection> connection_;
  Item root_;
  size_t seen_ = 0;
};

TEST_F(WebDav, ARedirectThatCostsThePasswordIsNamedInTheLog) {
  const Server elsewhere(ServerKind::kApache);
  Start({{"CONFIG", "Redirect 301 /old " + elsewhere.Url("http") + "/"}});
  Connection mistyped(WebDavDrive(server_->Url("http"), "wrong"));
  EXPECT_EQ(mistyped.Connect(), AERROR::ACCESS_DENIED);
  EXPECT_THAT(mistyped.log(), testing::Not(testing::HasSubstr("has moved")));
  Connection drive(WebDavDrive(server_->Url("http") + "/old"));
  EXPECT_EQ(drive.Connect(), AERROR::ACCESS_DENIED);
  EXPECT_THAT(drive.log(), testing::HasSubstr("has moved to [" + elsewhere.Url("http")));
}

TEST_F(WebDav, SignInTellsWhatIsWrong) {
  Start({{"CONFIG", Canned("/page", 207, "<html>Welcome</html>")}});
  const std::string url = server_->Url("http");
  const std::pair<DriveSpec, AERROR> cases[] = {
      {WebDavDrive(url, "wrong"), AERROR::ACCESS_DENIED},
      {WebDavDrive(url + "/missing"), AERROR::PATH_NOT_FOUND},
      {WebDavDrive(url + "/page"), AERROR::FAILED},
      {WebDavDrive("http://127.0.0.1:1"), AERROR::SERVER_NOT_FOUND},
      {WebDavDrive(server_->Url("https")), AERROR::SOCK_SSL_HANDSHAKE_FAILED},  // It speaks no TLS.
  };
  for (const auto& [drive, result] : cases) {
    EXPECT_EQ(Connection(drive).Connect(), result) << drive.sign_in;
  }
}

// Apache asks whoever has no right to a folder for another password.
TEST_F(WebDav, AFolderThatIsKeptFromTheUserEndsNoSignIn) {
  Connection& c = Start({{"CONFIG", "<Location /theirs>\nRequire user other\n</Location>"}});
  Item theirs = File("theirs"), mine = c.Put(root_, "mine", "data");
  EXPECT_EQ(c.Info(&theirs), AERROR::ACCESS_DENIED);
  EXPECT_EQ(c.Content(mine), "data");
}

TEST_F(WebDav, AnUnknownCertificateNeedsTheBox) {
  const Server server(ServerKind::kApache, {{"TLS", "1"}});
  const std::string url = server.Url("https");
  EXPECT_EQ(Connection(WebDavDrive(url)).Connect(), AERROR::CERT_INVALID);
  EXPECT_EQ(Connection(WebDavDrive(url, kServerPassword, true)).Connect(), AERROR::SUCCESS);

  const std::string trusted = platform::CertificateFile();
  Shell("mount --bind " + server.certificate().string() + " " + trusted);
  EXPECT_EQ(Connection(WebDavDrive(url)).Connect(), AERROR::SUCCESS);
  Shell("umount " + trusted);
}

TEST_F(WebDav, ADriveOverTlsStaysThereAndMeetsServersThatKnowNothingOfIt) {
  const Server open(ServerKind::kApache);
  WriteFile(open.folder() / "f", "forged");
  const std::string away = open.Url("http");
  Server server(ServerKind::kApache,
                {{"TLS", "1"},
                 {"MODULES", "rewrite"},
                 {"CONFIG", "RewriteEngine On\nRewriteRule ^/folder$ " + away +
                                "/folder/ [R=301]\nRewriteRule ^/f$ " + away + "/f [R=301]"}});
  WriteFile(server.folder() / "folder/a", "x");
  Connection c(WebDavDrive(server.Url("https"), kServerPassword, true));
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  Item folder = File("folder"), file = File("f");
  folder.attr = kAttrFolder;
  EXPECT_THAT(c.Names(folder), ElementsAre("a"));
  std::string data;
  EXPECT_NE(c.Read(file, 0, 6, &data), AERROR::SUCCESS);
  EXPECT_NE(c.Upload(c.Root(), &file, "secret"), AERROR::SUCCESS);
  EXPECT_EQ(ReadFile(open.state() / "access.log"), "");
}

TEST_F(WebDav, UploadsSideBySideWithEveryScheme) {
  const std::string data = RandomBytes(5 << 20);
  for (const char* schemes : {"basic", "digest", "both"}) {
    ApacheStorage storage(ServerOptions{{"AUTH", schemes}});
    Connection c(storage.Drive());
    ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
    std::vector<std::future<Item>> uploads;
    for (const char* name : {"a", "b", "c"}) {
      uploads.push_back(
          std::async(std::launch::async, [&, name] { return c.Put({}, name, data); }));
    }
    for (auto& upload : uploads) {
      EXPECT_TRUE(ReadFile(storage.folder() / upload.get().name) == data) << schemes;
    }
  }
}

TEST_F(WebDav, NoRequestIsWasted) {
  // It refuses "Expect", and like most redirects a folder's URL to the one with a slash.
  Connection& c = Start({{"MODULES", "dir rewrite"},
                         {"CONFIG",
                          "RewriteEngine On\nRewriteCond %{HTTP:Expect} .\n"
                          "RewriteRule . - [R=417]"}});
  for (int n = 0; n < 2000; ++n) WriteFile(OnServer("many/" + std::to_string(n)), "");
  const Item many = c.Child(root_, "many");
  c.Names(many);
  Sent();

  EXPECT_EQ(c.Names(many).size(), 2000u);
  const Item file = c.Put(many, "new", RandomBytes(2 << 20));
  c.Content(file);
  c.Delete(root_, many);
  EXPECT_THAT(Sent(), ElementsAre("PROPFIND /many/", "PUT /many/new", "PROPFIND /many/new",
                                  "GET /many/new", "DELETE /many/"));

  const std::string log = server_->state() / "access.log";
  ASSERT_TRUE(Eventually([&] { return ReadFile(log).find("DELETE") != std::string::npos; }));
  EXPECT_EQ(Shell("tail -5 " + log + " | cut -d' ' -f4 | sort -u | wc -l").output, "1\n")
      << "one connection serves them all";
}

TEST_F(WebDav, AServerThatRefusesFoldersWithoutASlashGetsOne) {
  Connection& c = Start({{"CONFIG", "RewriteEngine On\nRewriteRule ^/folder[0-9]$ - [R=409]"}});
  Item folder = c.MakeFolder(root_, "folder1");
  EXPECT_EQ(c.Move(&folder, root_, root_, "folder2"), AERROR::SUCCESS);
  EXPECT_EQ(folder.id, "/folder2");
  EXPECT_EQ(c.Delete(root_, folder), AERROR::SUCCESS);

  // The slash must not hide a file that has taken a folder's place.
  Item replaced = c.Put(root_, "f", "data");
  replaced.attr = kAttrFolder;
  EXPECT_EQ(c.Info(&replaced), AERROR::SUCCESS);
  EXPECT_EQ(replaced.attr, kAttrFile);
}

TEST_F(WebDav, WhatHasTakenTheNameOfAnItemOfTheOtherKindIsNotDeletedWithIt) {
  // It refuses the header that makes others spare a folder, whatever has the name.
  Connection& c = Start({{"CONFIG",
                          "RewriteEngine On\nRewriteCond %{REQUEST_METHOD} =DELETE\n"
                          "RewriteCond %{HTTP:Depth} =0\nRewriteRule ^/(strict|file) - [R=400]"}});
  EXPECT_EQ(c.Delete(root_, c.Put(root_, "strict", "old")), AERROR::SUCCESS);
  const Item file = c.Put(root_, "file", "old"), folder = c.MakeFolder(root_, "folder");
  ASSERT_EQ(Shell("cd " + server_->folder().string() +
                  "; rm -r *; mkdir file; echo -n theirs | tee file/a > folder")
                .status,
            0);
  EXPECT_NE(c.Delete(root_, file), AERROR::SUCCESS);
  EXPECT_EQ(ReadFile(OnServer("file/a")), "theirs");
  std::vector<Item> items;
  EXPECT_EQ(c.List(folder, &items), AERROR::FILE_NOT_FOUND) << "an empty folder may be deleted";
}

TEST_F(WebDav, AMoveReplacesItsTargetAndFindsTheDestinationThatWorks) {
  // It takes a path as the destination, but no URL.
  Connection& c =
      Start({{"CONFIG",
              "RewriteEngine On\nRewriteCond %{HTTP:Destination} ^http\n"
              "RewriteRule . - [R=400]\n"
              "RequestHeader set Destination expr=http://%{HTTP_HOST}%{HTTP:Destination}"}});
  Item file = c.Put(root_, "a", "new content");
  c.Put(root_, "b", "old");
  Sent();
  ASSERT_EQ(c.Move(&file, root_, root_, "b"), AERROR::SUCCESS);
  EXPECT_EQ(file.id, "/b");
  EXPECT_EQ(file.size, 11);

  file.attr |= kAttrMustBeNew;
  ASSERT_EQ(c.Move(&file, root_, root_, "c"), AERROR::SUCCESS);
  EXPECT_THAT(Sent(), ElementsAre("MOVE /a", "MOVE /a", "PROPFIND /b", "MOVE /b", "PROPFIND /c"));
  EXPECT_EQ(ReadFile(OnServer("c")), "new content");
}

TEST_F(WebDav, AMoveToANameThatMustBeNewSparesWhatHasIt) {
  for (const ServerKind kind : {ServerKind::kApache, ServerKind::kNginx}) {
    const Server server(kind);
    Connection c(WebDavDrive(server.Url("http")));
    ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
    const Item root = c.Root();
    WriteFile(server.folder() / "taken", "theirs");
    WriteFile(server.folder() / "taken folder/a", "theirs");
    const std::pair<Item, std::string> moves[] = {{c.Put(root, "f", "mine"), "taken"},
                                                  {c.MakeFolder(root, "d"), "taken folder"}};
    for (auto [item, taken] : moves) {
      item.attr |= kAttrMustBeNew;
      EXPECT_EQ(c.Move(&item, root, root, taken), AERROR::ALREADY_EXISTS) << taken;
      EXPECT_EQ(c.Move(&item, root, root, "free " + taken), AERROR::SUCCESS) << taken;
    }
    EXPECT_THAT(c.Names(root),
                ElementsAre("free taken", "free taken folder", "taken", "taken folder"));
    EXPECT_EQ(ReadFile(server.folder() / "taken"), "theirs");
    EXPECT_EQ(ReadFile(server.folder() / "taken folder/a"), "theirs");
  }
}

TEST_F(WebDav, EachOperationHasItsOwnRetriesAndResults) {
  Connection& c = Start();
  Item item;
  std::string data;
  std::vector<Item> items;
  const std::map<std::string, std::function<AERROR()>> operations = {
      {"list", [&] { return c.List(root_, &items); }},
      {"info", [&] { return c.Info(&item); }},
      {"hurried info",
       [&] {
         item.attr |= kAttrNoLongPause;
         return c.Info(&item);
       }},
      {"read", [&] { return c.Read(item, 0, 1, &data); }},
      {"upload", [&] { return c.Upload(root_, &item, "data"); }},
      {"move", [&] { return c.Move(&item, root_, root_, "g"); }},
      {"mkdir", [&] { return c.CreateFolder(root_, &item); }},
      {"delete", [&] { return c.Delete(root_, item); }},
  };
  const std::tuple<const char*, int, size_t, AERROR> cases[] = {
      {"list", 403, 5, AERROR::ACCESS_DENIED},
      {"list", 404, 1, AERROR::FILE_NOT_FOUND},
      {"list", 302, 1, AERROR::FAILED},
      {"list", 429, 5, AERROR::RETRY},
      {"info", 403, 5, AERROR::ACCESS_DENIED},
      {"info", 404, 1, AERROR::FILE_NOT_FOUND},
      {"info", 429, 5, AERROR::RETRY},
      {"hurried info", 429, 1, AERROR::RETRY},
      {"info", 503, 1, AERROR::RETRY},
      {"info", 502, 1, AERROR::TIMEDOUT},
      {"read", 500, 5, AERROR::FILE_READ_FAILED},
      {"read", 503, 1, AERROR::FILE_READ_FAILED},
      {"read", 304, 1, AERROR::FILE_READ_FAILED},
      {"read", 202, 1, AERROR::FILE_READ_FAILED},
      {"upload", 409, 1, AERROR::RETRY},
      {"upload", 423, 1, AERROR::RETRY},
      {"upload", 503, 1, AERROR::RETRY},
      {"upload", 507, 1, AERROR::FILE_WRITE_FAILED},
      {"upload", 302, 1, AERROR::FILE_WRITE_FAILED},
      {"move", 404, 2, AERROR::FILE_NOT_FOUND},
      {"move", 403, 2, AERROR::ACCESS_DENIED},
      {"move", 409, 2, AERROR::ACCESS_DENIED},
      {"move", 502, 1, AERROR::TIMEDOUT},
      {"move", 503, 1, AERROR::RETRY},
      {"move", 423, 1, AERROR::RETRY},
      {"move", 429, 1, AERROR::RETRY},
      {"move", 504, 1, AERROR::RETRY},
      {"mkdir", 403, 1, AERROR::ACCESS_DENIED},
      {"mkdir", 503, 5, AERROR::RETRY},
      {"mkdir", 429, 5, AERROR::RETRY},
      {"mkdir", 405, 1, AERROR::FOLDER_CREATION_FAILED},
      {"mkdir", 302, 1, AERROR::FOLDER_CREATION_FAILED},
      {"delete", 423, 1, AERROR::RETRY},
      {"delete", 429, 1, AERROR::RETRY},
      {"delete", 503, 1, AERROR::RETRY},
      {"delete", 403, 1, AERROR::ACCESS_DENIED},
      {"delete", 404, 1, AERROR::FILE_NOT_FOUND},
  };
  for (const auto& [operation, status, requests, result] : cases) {
    SCOPED_TRACE(testing::Message() << operation << " " << status);
    item = File("f");
    proxy_->Script({"*status " + std::to_string(status)});
    EXPECT_EQ(operations.at(operation)(), result);
    EXPECT_EQ(Sent().size(), requests);
    if (status == 423) {
      EXPECT_EQ(c.message(), "Somebody else has it open or has locked it.");
    }
  }
}

// As by one that defends itself against many requests. But the folder may as well be closed.
TEST_F(WebDav, AForbiddenUploadIsWorthRepeatingForTwentySeconds) {
  Connection& c = Start();
  Item file = File("f"), other = File("other");
  const auto upload = [&](Item& item, UPLOAD_FLAG flag = UPLOAD_FLAG::kFileSystem) {
    return c.Upload(root_, &item, "data", {}, flag);
  };
  for (int i = 0; i < 2; ++i) {
    proxy_->Script({"status 403", "status 403", "status 403"});
    EXPECT_EQ(upload(file), AERROR::RETRY);
    std::this_thread::sleep_for(RetryPause(std::chrono::seconds(20)));
    EXPECT_EQ(upload(file), AERROR::ACCESS_DENIED);
    EXPECT_EQ(upload(other), AERROR::ACCESS_DENIED);
    EXPECT_EQ(upload(file), AERROR::SUCCESS);  // Which opens the folder again.
  }
  Sent();
  proxy_->Script({"*status 403"});
  EXPECT_EQ(upload(file, UPLOAD_FLAG::kBrowser), AERROR::ACCESS_DENIED);
  EXPECT_EQ(Sent().size(), 5u);
}

TEST_F(WebDav, ARetriedUploadSendsTheWholeFileAndACutOneIsWorthRepeating) {
  Connection& c = Start();
  const std::string data = RandomBytes(3 << 20);
  proxy_->Script({"status 500", "status 429"});
  Item file = File("f");
  EXPECT_EQ(c.Upload(root_, &file, data, {}, UPLOAD_FLAG::kBrowser), AERROR::SUCCESS);
  EXPECT_TRUE(ReadFile(OnServer("f")) == data);

  proxy_->Script({"*cut-request 100000"});
  EXPECT_EQ(c.Upload(root_, &file, RandomBytes(3 << 20, 2)), AERROR::TIMEDOUT);
  EXPECT_TRUE(ReadFile(OnServer("f")) == data);
}

TEST_F(WebDav, AFileThatMustBeNewSparesWhatHasItsName) {
  Connection& c = Start({{"CONFIG",
                          "RewriteEngine On\nRewriteCond %{HTTP:If-None-Match} .\n"
                          "RewriteRule ^/strict - [R=400]"}});
  Item strict;
  strict.name = "strict";
  EXPECT_EQ(c.Upload(root_, &strict, "data", {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
  c.Put(root_, "f", "theirs");
  for (const std::string& data : {std::string("mine"), RandomBytes(3 << 20)}) {
    Item file;
    file.name = "f";
    EXPECT_EQ(c.Upload(root_, &file, data, {}, UPLOAD_FLAG::kNewName), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(ReadFile(OnServer("f")), "theirs");
    file.name = "new" + std::to_string(data.size());
    EXPECT_EQ(c.Upload(root_, &file, data, {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
  }

  // However often the server has it sent. Where it refuses, the next attempt must hear of that.
  for (const char* fault : {"status 429", "status 503", "cut 100"}) {
    Item file;
    file.name = "f";
    const Transfer sent;
    proxy_->Script({fault});
    EXPECT_NE(c.Upload(root_, &file, "", sent, UPLOAD_FLAG::kNewName), AERROR::SUCCESS) << fault;
    EXPECT_EQ(sent.handle->position, _FS_HANDLE::kNothingStored) << fault;
    EXPECT_EQ(ReadFile(OnServer("f")), "theirs") << fault;
  }
}

TEST_F(WebDav, AnUploadReplacesNoOtherVersionThanWasLookedUp) {
  Connection& c = Start({{"CONFIG",
                          "RewriteEngine On\nRewriteCond %{HTTP:If-Match} .\n"
                          "RewriteRule ^/strange - [R=412]"}});
  const auto save_as_colleague = [&](const std::string& name, const std::string& data) {
    WriteFile(OnServer(name), data);
    const timespec time = {.tv_sec = 1'600'000'000 + std::ssize(data)};  // Of a new file's tag
    const timespec times[] = {time, time};                               // Apache isn't sure.
    ASSERT_EQ(utimensat(AT_FDCWD, OnServer(name).c_str(), times, 0), 0);
  };
  Item first = c.Put(root_, "first", "old");
  EXPECT_EQ(c.Upload(root_, &first, "new"), AERROR::SUCCESS) << "after this, tags are told";
  for (const char* name : {"f", "gone", "strange"}) save_as_colleague(name, "old");
  Item file = File("f"), gone = File("gone"), strange = File("strange");
  for (Item* item : {&file, &gone, &strange}) ASSERT_EQ(c.Info(item), AERROR::SUCCESS);

  save_as_colleague("f", "theirs");
  const Transfer sent;
  EXPECT_EQ(c.Upload(root_, &file, "mine", sent), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(sent.handle->position, _FS_HANDLE::kNothingStored);
  EXPECT_EQ(ReadFile(OnServer("f")), "theirs");
  ASSERT_EQ(c.Info(&file), AERROR::SUCCESS);
  Sent();
  EXPECT_EQ(c.Upload(root_, &file, "mine"), AERROR::SUCCESS);
  EXPECT_THAT(Sent(), ElementsAre("PUT /f", "PROPFIND /f")) << "nothing is asked for it";

  // No version is lost there.
  remove(OnServer("gone").c_str());
  EXPECT_EQ(c.Upload(root_, &gone, "mine"), AERROR::SUCCESS);
  EXPECT_EQ(c.Upload(root_, &strange, "mine"), AERROR::SUCCESS) << "it doesn't know its own tags";
  EXPECT_EQ(ReadFile(OnServer("strange")), "mine");
}

// A drive's deletes wait in line, and somebody may save the file meanwhile.
TEST_F(WebDav, ADeleteTakesNoOtherVersionThanWasListed) {
  // Of some files it refuses the header that spares folders, and is then asked again without.
  Connection& c = Start({{"CONFIG",
                          "RewriteEngine On\nRewriteCond %{REQUEST_METHOD} =DELETE\n"
                          "RewriteCond %{HTTP:Depth} =0\nRewriteRule ^/strict - [R=400]"}});
  const utimbuf old = {86400, 86400};
  const char* const names[] = {"saved",         "saved and listed", "strict",
                               "strict, saved", "touched",          "untouched"};
  for (const char* name : names) {
    WriteFile(OnServer(name), "old");
    ASSERT_EQ(utime(OnServer(name).c_str(), &old), 0);
  }
  std::map<std::string, Item> listed;
  for (const char* name : names) listed[name] = c.Child(root_, name);
  WriteFile(OnServer("saved and listed"), "theirs");
  c.Names(root_);  // For another program.
  EXPECT_EQ(c.Delete(root_, listed["saved and listed"]), AERROR::RETRY) << "a drive then looks";
  for (const char* name : {"saved", "strict, saved"}) {
    WriteFile(OnServer(name), "theirs");
    EXPECT_EQ(c.Delete(root_, listed[name]), AERROR::TIMEDOUT) << "a drive then looks";
    EXPECT_EQ(ReadFile(OnServer(name)), "theirs");
  }
  for (const char* name : {"strict", "untouched"})
    EXPECT_EQ(c.Delete(root_, listed[name]), AERROR::SUCCESS) << name;
  // Where the server has a new tag for each look, the size and the time must do.
  proxy_->Script({"status 412", "ok", "status 412", "ok"});
  EXPECT_EQ(c.Delete(root_, listed["touched"]), AERROR::SUCCESS);
  EXPECT_THAT(c.Names(root_), ElementsAre("saved", "saved and listed", "strict, saved"));
}

TEST_F(WebDav, ANewFileSparesWhatHasItsNameAlsoWhereNoConditionIsHeeded) {
  Connection& c = Start({{"MODULES", "alias headers rewrite"},
                         {"CONFIG",
                          "RequestHeader unset If-Match early\n"
                          "RequestHeader unset If-None-Match early"}});
  WriteFile(OnServer("f"), "theirs");
  for (const char* known : {"nothing", "that it heeds none"}) {
    Item file, other;
    file.name = "f";
    other.name = known;
    EXPECT_EQ(c.Upload(root_, &file, "mine", {}, UPLOAD_FLAG::kNewName), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(ReadFile(OnServer("f")), "theirs") << known;
    EXPECT_EQ(c.Upload(root_, &other, "new", {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
    EXPECT_EQ(ReadFile(OnServer(known)), "new");
  }
}

// By sending it again, which may have cut the file.
TEST_F(WebDav, ANewFileIsStoredOnlyOnceTheTrialOfItsNameHasEnded) {
  Connection& c = Start();
  proxy_->Script({"ok", "ok", "*cut 0"});
  Item file;
  file.name = "f";
  EXPECT_EQ(c.Upload(root_, &file, "new", {}, UPLOAD_FLAG::kNewName), AERROR::TIMEDOUT);
}

// As where files may be handed in, and nobody may change them.
TEST_F(WebDav, ANewFileIsStoredWhereNoneMayBeReplaced) {
  Connection& c = Start({{"CONFIG",
                          "RewriteEngine On\nRewriteCond %{REQUEST_METHOD} PUT\n"
                          "RewriteCond %{DOCUMENT_ROOT}%{REQUEST_URI} -f\nRewriteRule ^ - [F]"}});
  for (const char* name : {"a", "b"}) {
    Item file;
    file.name = name;
    EXPECT_EQ(c.Upload(root_, &file, "new", {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS) << name;
  }
  EXPECT_EQ(std::ranges::count(Sent(), "PUT /b"), 1);
}

// Or the host would leave it to the server to spare a colleague's save.
TEST_F(WebDav, ATagIsToldOnlyWhereTheServerComparesIt) {
  for (const bool compares : {true, false}) {
    Connection& c = Start({{"MODULES", "alias headers rewrite"},
                           {"CONFIG", compares ? "" : "RequestHeader unset If-Match early"}});
    WriteFile(OnServer("f"), "old");
    const timespec times[] = {{.tv_sec = 1'600'000'000}, {.tv_sec = 1'600'000'000}};
    ASSERT_EQ(utimensat(AT_FDCWD, OnServer("f").c_str(), times, 0), 0);
    Item file = File("f"), other = c.Put(root_, "other", "old");
    ASSERT_EQ(c.Info(&file), AERROR::SUCCESS);
    EXPECT_EQ(file.ctx, "") << "not known yet";
    EXPECT_EQ(c.Upload(root_, &other, "new"), AERROR::SUCCESS);
    EXPECT_EQ(ReadFile(OnServer("other")), "new");
    ASSERT_EQ(c.Info(&file), AERROR::SUCCESS);
    EXPECT_EQ(file.ctx.empty(), !compares);
  }
}

TEST_F(WebDav, WorkThatIsDoneCountsWhenOnlyItsConfirmationIsLost) {
  Connection& c = Start();
  proxy_->Script({"ok", "*cut 0"});
  Item file = c.Put(root_, "a", "data");
  EXPECT_EQ(file.id, "/a");
  proxy_->Script({"ok", "*cut 0"});
  EXPECT_EQ(c.Move(&file, root_, root_, "b"), AERROR::SUCCESS);
  EXPECT_EQ(file.id, "/b");
  EXPECT_EQ(c.Info(&file), AERROR::TIMEDOUT);
  proxy_->Script({"ok", "*status 503"});
  EXPECT_EQ(c.Move(&file, root_, root_, "c"), AERROR::SUCCESS);
  EXPECT_EQ(file.id, "/c");
  proxy_->Script({"ok", "status 404"});
  EXPECT_EQ(c.Move(&file, root_, root_, "d"), AERROR::TIMEDOUT) << "nothing is there";

  proxy_->Script({"ok", "ok", "status 404"});
  EXPECT_EQ(c.Upload(root_, &file, "data"), AERROR::FILE_WRITE_FAILED);
}

// Sent again, it would find the folder no longer where it was.
TEST_F(WebDav, AFolderWhoseMoveHasLostItsAnswerIsNotCalledMissing) {
  Connection& c = Start();
  Item folder = c.MakeFolder(root_, "a");
  c.Names(folder);  // Shows how the server wants a folder's URL to end.
  folder.attr |= kAttrMustBeNew;
  proxy_->Script({"cut 0"});
  EXPECT_EQ(c.Move(&folder, root_, root_, "b"), AERROR::RETRY) << "a drive then looks";
  EXPECT_TRUE(Exists(OnServer("b")));
}

// What a gateway has given up may have been carried out, and the next attempt is then refused.
TEST_F(WebDav, AFolderWhoseMakingAGatewayHasGivenUpIsInDoubt) {
  Connection& c = Start();
  std::filesystem::create_directory(OnServer("new"));
  Item folder;
  folder.name = "new";
  proxy_->Script({"status 504"});
  EXPECT_EQ(c.CreateFolder(root_, &folder), AERROR::TIMEDOUT);
}

TEST_F(WebDav, ALoginPageConfirmsNothing) {
  Connection& c = Start();
  Item file;
  file.name = "a";
  ASSERT_EQ(c.Upload(root_, &file, "old", {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
  Item created, folder;
  created.name = "theirs";
  folder.name = "folder";
  WriteFile(OnServer("theirs"), "123");
  const auto upload = [&] { return c.Upload(root_, &file, "new"); };
  const auto create = [&] { return c.Upload(root_, &created, "new", {}, UPLOAD_FLAG::kNewName); };
  const auto move = [&] { return c.Move(&file, root_, root_, "b"); };
  const auto remove = [&] { return c.Delete(root_, file); };
  const auto make_folder = [&] { return c.CreateFolder(root_, &folder); };
  // For everything, as a hotel's; or only for changes, as from a proxy that lets no file out.
  for (const char* fault : {"*page", "page"}) {
    const AERROR taken = *fault == '*' ? AERROR::TIMEDOUT : AERROR::ALREADY_EXISTS;
    const std::tuple<const char*, std::function<AERROR()>, AERROR> cases[] = {
        {"upload", upload, AERROR::TIMEDOUT},   {"create", create, taken},
        {"move", move, AERROR::TIMEDOUT},       {"delete", remove, AERROR::TIMEDOUT},
        {"mkdir", make_folder, AERROR::FAILED},
    };
    for (const auto& [name, operation, result] : cases) {
      proxy_->Script({fault});
      EXPECT_EQ(operation(), result) << name << " " << fault;
    }
  }
  proxy_->Script({"page"});
  EXPECT_EQ(c.Info(&file), AERROR::FAILED);
  proxy_->Script({"page", "*cut 0"});
  EXPECT_EQ(c.Upload(root_, &file, "new"), AERROR::TIMEDOUT);
  EXPECT_EQ(Shell("cd " + server_->folder().string() + "; head *").output,
            "==> a <==\nold\n==> theirs <==\n123");
}

TEST_F(WebDav, AFileBehindARedirectToALoginPageIsNotMissing) {
  Connection& c = Start({{"CONFIG",
                          "RewriteEngine On\nRewriteRule ^/login - [R=404]\n"
                          "RewriteRule ^/hotel http://localhost:%{SERVER_PORT}/login [R=302]"}});
  Item file = File("hotel");
  EXPECT_EQ(c.Info(&file), AERROR::FAILED);
  file = File("login");
  EXPECT_EQ(c.Info(&file), AERROR::FILE_NOT_FOUND);
}

// Apache repeats the path of a new file in its answer.
TEST_F(WebDav, AnAnswerAsLongAsALoginPageIsCheckedByTheContent) {
  Connection& c = Start();
  std::string path(240, 'd');
  for (int depth = 0; depth < 10; ++depth) path += "/" + std::string(240, 'd');
  std::filesystem::create_directories(OnServer(path));
  EXPECT_EQ(c.Put(File(path), "f", "data").size, 4);
  EXPECT_EQ(Sent().size(), 3u) << "PUT, PROPFIND and GET";
}

TEST_F(WebDav, WhatNeverReachedTheServerIsWorthRepeating) {
  Connection& c = Start();
  Item file = c.Put(root_, "a", "old");
  proxy_->Script({"status 200"});
  EXPECT_EQ(c.Upload(root_, &file, "new, and longer"), AERROR::TIMEDOUT);
  proxy_->Stop();
  EXPECT_EQ(c.Delete(root_, file), AERROR::TIMEDOUT);
  EXPECT_EQ(c.Move(&file, root_, root_, "b"), AERROR::TIMEDOUT);
}

TEST_F(WebDav, NothingIsSentThatWouldHitAnotherItem) {
  Connection& c = Start();
  Item unsent = File("f"), up = File(".."), deep = File("a/b");
  unsent.id.clear();
  EXPECT_EQ(c.Delete(root_, unsent), AERROR::INVALID_NAME);
  EXPECT_EQ(c.Move(&unsent, root_, root_, "g"), AERROR::INVALID_NAME);
  EXPECT_EQ(c.Delete(root_, File("a/..")), AERROR::INVALID_NAME);
  EXPECT_EQ(c.Move(&deep, root_, root_, ""), AERROR::INVALID_NAME);
  EXPECT_EQ(c.Upload(root_, &up, "data"), AERROR::INVALID_NAME);
  EXPECT_THAT(Sent(), IsEmpty());
}

TEST_F(WebDav, OddAnswersAreNotTakenAtFaceValue) {
  const auto status = [](const char* line) {
    return std::string("<D:status>HTTP/1.1 ") + line + "</D:status>";
  };
  Connection& c = Start(
      {{"CONFIG",
        Canned("/odd", 207,
               Responses(Response("/ODD/") + Response("/ODD/a") + Response("/ODD/..") +
                         Response("/ODD/a%2Fb") + Response("/ODD/b", status("404 Not Found")))) +
            Canned("/locked", 207, Responses(Response("/locked/a", status("423 Locked")))) +
            Canned("/gone", 207, Responses(Response("/gone", status("404 Not Found")))) +
            Canned("/none", 207, Responses("")) +
            Canned("/json", 410, R"({"message":"no key=abc"})") +
            "Redirect /behind-login /login\n<Files login>\nMaxRanges none\n</Files>"}});
  EXPECT_THAT(c.Names(File("odd")), ElementsAre("a"));
  std::vector<Item> items;
  EXPECT_EQ(c.List(File("none"), &items), AERROR::FAILED);

  Item locked = File("locked"), gone = File("gone");
  EXPECT_EQ(c.Delete(root_, locked), AERROR::ACCESS_DENIED);
  EXPECT_EQ(c.Move(&locked, root_, root_, "g"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(c.Info(&gone), AERROR::FILE_NOT_FOUND);

  std::string data;
  EXPECT_EQ(c.Read(File("json"), 0, 1, &data), AERROR::FILE_READ_FAILED);
  EXPECT_EQ(c.message(), "no key=***");
  WriteFile(OnServer("login"), "<html>Welcome</html>");
  EXPECT_EQ(c.Read(File("behind-login"), 0, 1000, &data), AERROR::FILE_READ_FAILED);
  EXPECT_THAT(data, IsEmpty());
}

TEST_F(WebDav, QuotaComesFromTheServerOrElseFromTheOption) {
  const auto quota = [](Connection& c) {
    std::pair<unsigned long long, unsigned long long> figures;
    EXPECT_EQ(c->GetQuota(&figures.first, &figures.second), AERROR::SUCCESS);
    return figures;
  };
  const auto reports = [](const char* path, const std::string& available) {
    return Canned(
        path, 207,
        Responses(Response(path, "<D:propstat><D:prop><D:quota-available-bytes>" + available +
                                     "</D:quota-available-bytes><D:quota-used-bytes>500"
                                     "</D:quota-used-bytes></D:prop><D:status>HTTP/1.1 "
                                     "200 OK</D:status></D:propstat>")));
  };
  Connection& c = Start({{"CONFIG", reports("/some", "1000") + reports("/any", "-3")}}, "/some");
  EXPECT_THAT(quota(c), testing::Pair(1500, 500));
  EXPECT_THAT(quota(c), testing::Pair(1500, 500));
  EXPECT_THAT(Sent(), ElementsAre("PROPFIND /some"));

  for (const auto& [path, total, used] :
       {std::tuple{"/any", (1ULL << 51) + 1000, 500}, {"", 1ULL << 40, 1}}) {
    DriveSpec drive = WebDavDrive(server_->Url("http") + path);
    drive.options = FormValues(R"({"maxtotal":"1"})");
    Connection other(drive);
    ASSERT_EQ(other.Connect(), AERROR::SUCCESS);
    EXPECT_THAT(quota(other), testing::Pair(total, used));
  }
}

TEST_F(WebDav, OptionsReachFeaturesAndRecords) {
  Connection& c = Start();
  EXPECT_EQ(c->GetFeature() & ~kFeatureLineMoves, 0x8140u);
  c->SetOpt("option_fields", FormValues(R"({"use_server_time":true,"sharepoint":true})").c_str());
  EXPECT_EQ(c->GetFeature() & ~kFeatureLineMoves, 0x8940u);
  EXPECT_EQ(c.Put(root_, "f", "").attr, 0x201u);
  EXPECT_EQ(c.MakeFolder(root_, "d").attr, kAttrFolder);

  c->SetOpt("option_fields",
            FormValues(R"({"proxy":{"type":"SOCKS5","host":"127.0.0.1","port":1}})").c_str());
  Item file = File("f");
  EXPECT_EQ(c.Info(&file), AERROR::TIMEDOUT);
}

}  // namespace
}  // namespace test
