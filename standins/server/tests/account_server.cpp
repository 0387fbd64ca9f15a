#include "standins/server/tests/account_server.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <regex>

#include "common/crypto.h"
#include "common/files.h"
#include "common/http/curl_impl.h"
#include "common/json_of.h"
#include "common/path.h"
#include "common/servers.h"
#include "common/text.h"
#include "platform/loopback.h"
#include "platform/profile.h"

namespace test {
namespace {

constexpr char kProgram[] = "Helpers/ts3server", kLockPath[] = "/api/v1/filelock/";
constexpr std::chrono::seconds kPatience{120};

void WriteValue(const std::string& section, const std::string& key, const std::string& value,
                const std::string& path) {
  EXPECT_TRUE(CreateDirectoryRecursively(ParentPath(path)) &&
              WritePrivateProfileString(section, key, value, path))
      << path;
}

std::vector<JsonObject> CopiesAt(const JsonObject& object, const char* path) {
  std::vector<JsonObject> copies;
  for (const JsonObject& item : object.ItemsAt(path)) copies.push_back(item.Copy());
  return copies;
}

}  // namespace

JsonObject HttpReply::Json() const { return JsonObject::Parse(body).value_or(JsonObject()); }

std::string HttpReply::Header(const std::string& name) const { return FindHeader(headers, name); }

HttpReply Fetch(const std::string& method, const std::string& url, const std::string& token,
                const std::string& body, const std::string& device_secret) {
  CURLImpl curl;
  curl.SetServerURL(url);
  curl.SetRequest(method);
  curl.SetRedirects(CURLImpl::Redirects::kNone);
  if (!token.empty()) curl.AddHeader("Authorization", "Token " + token);
  if (!device_secret.empty()) curl.AddHeader("Orvel-Device-Secret", device_secret);
  const _CURLRTN result = body.empty() ? curl.PerformGet() : curl.PerformPost(body);
  if (result.code != CURLE_OK) return {.body = curl_easy_strerror(result.code)};
  return {result.status, std::string(result.Body()), *result.headers};
}

HttpReply Browse(const std::string& url) {
  std::string place = url, answer;
  while (true) {
    const HttpReply reply = Fetch(answer.empty() ? "GET" : "POST", place, {}, answer);
    std::string next = reply.Header("Location");
    std::smatch form;
    answer.clear();
    if (std::regex_search(reply.body, form,
                          std::regex(R"re(action="(.*?)".* name="(.*?)" value="(.*?)")re"))) {
      next = form[1];
      answer = form.str(2) + "=" + form.str(3);
    } else if (reply.status / 100 != 3 || next.empty()) {
      return reply;
    }
    const std::string origin = place.substr(0, place.find('/', place.find("//") + 2));
    place = next.starts_with('/') ? origin + next : next;
  }
}

AccountServer::AccountServer(Place place)
    : port_(place == Place::kEmbedded ? GetServerPort() : FreePort()) {
  Set("SERVER", "PORT", std::to_string(port_));
  Start();
}

AccountServer::~AccountServer() {
  Stop();
  if (is_users_server_) WriteValue("SERVER", "URL", "", GetServerIniPath());
}

void AccountServer::Stop(int signal) {
  if (pid_ <= 0) return;
  int status = 0;
  if (waitpid(pid_, &status, WNOHANG) == 0) {
    kill(pid_, signal);
    Thaw();
    waitpid(pid_, nullptr, 0);
  } else {
    ADD_FAILURE() << "the server had ended, status " << status;
  }
  pid_ = 0;
}

void AccountServer::Start() {
  if (pid_ > 0) return;
  if (platform::ListenerUid(port_)) throw std::runtime_error("the server's port is taken");
  pid_ = StartApart(BundlePath(kProgram), {"--folder", folder()});
  const auto answers = [this] { return Call("GET", "/license/").status == 200; };
  if (pid_ < 0 || !Eventually(answers, kPatience)) {
    Stop();
    throw std::runtime_error("ts3server does not answer");
  }
}

void AccountServer::Freeze() const {
  ASSERT_GT(pid_, 0);
  kill(pid_, SIGSTOP);
  waitpid(pid_, nullptr, WUNTRACED);
}

void AccountServer::Thaw() const {
  if (pid_ > 0) kill(pid_, SIGCONT);
}

int AccountServer::Connections() const {
  return std::stoi(
      Shell(string_format("ss -Htn state established dport = :%d | wc -l", port_)).output);
}

void AccountServer::Set(const std::string& section, const std::string& key,
                        const std::string& value) const {
  WriteValue(section, key, value, folder_ / "server.ini");
}

void AccountServer::MakeUsersServer() {
  WriteValue("SERVER", "URL", url(), GetServerIniPath());
  is_users_server_ = true;
}

std::string AccountServer::ServeOtherMachines() {
  const std::string host = "192.0.2.7";
  Stop();
  const auto made = Shell(
      "ip address replace " + host + "/32 dev lo && cd " + folder() +
      " && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=team"
      " -keyout key.pem -out cert.pem -addext subjectAltName=IP:" +
      host);
  EXPECT_EQ(made.status, 0) << made.output;
  Set("SERVER", "LISTEN", host);
  Set("SERVER", "CERTIFICATE", folder_ / "cert.pem");
  Set("SERVER", "KEY", folder_ / "key.pem");
  Start();
  return host + ":" + std::to_string(port_);
}

platform::ToolResult AccountServer::Command(const std::vector<std::string>& words,
                                            const std::string& input) const {
  std::vector<std::string> arguments = {
      "-c", R"(printf %s "$0" | exec "$@")", input, BundlePath(kProgram), "--folder", folder()};
  arguments.insert(arguments.end(), words.begin(), words.end());
  return platform::RunTool("sh", arguments, kPatience);
}

void AccountServer::MustRun(const std::vector<std::string>& words, const std::string& input) const {
  const platform::ToolResult result = Command(words, input);
  EXPECT_EQ(result.status, 0) << words.front() << ": " << result.output;
}

void AccountServer::AddAccount(const std::string& email, const std::string& option) const {
  std::vector<std::string> words = {"add", email};
  if (!option.empty()) words.push_back(option);
  MustRun(words, kAccountPassword);
}

void AccountServer::JoinTeam(const std::string& email, const std::string& team,
                             bool maintainer) const {
  std::vector<std::string> words = {"team", email, team};
  if (maintainer) words.push_back("--maintainer");
  MustRun(words);
}

void AccountServer::Approve(const std::string& email) const { MustRun({"approve", email}); }

void AccountServer::SignOut(const std::string& email) const { MustRun({"sign-out", email}); }

HttpReply AccountServer::Call(const std::string& method, const std::string& path,
                              const std::string& token, const JsonObject& body) const {
  return Fetch(method, url() + path, token, body.IsValid() ? body.ToText() : "");
}

JsonObject AccountServer::MustCall(const std::string& method, const std::string& path,
                                   const std::string& token, const JsonObject& body) const {
  const HttpReply reply = Call(method, path, token, body);
  EXPECT_EQ(reply.status, 200) << method << " " << path << ": " << reply.body;
  return reply.Json();
}

JsonObject AccountServer::Login(const std::string& email, const std::string& password,
                                const std::string& device_guid,
                                const std::string& device_secret) const {
  const std::string guid = URLEncode(device_guid, true);
  const HttpReply reply =
      Fetch("POST", url() + "/api/v1/rest-auth/login/", {},
            "guid=" + guid + "&app=Tessara3&name=name+of+" + guid +
                "&email=" + URLEncode(email, true) + "&password=" + URLEncode(password, true),
            device_secret);
  EXPECT_EQ(reply.status, 200) << reply.body;
  return reply.Json();
}

std::string AccountServer::SignIn(const std::string& email, const std::string& device_guid) const {
  const JsonObject answer = Login(email, kAccountPassword, device_guid);
  EXPECT_TRUE(answer.Find("token")) << email << ": " << answer.ToText();
  return answer.TextAt("token");
}

std::string AccountServer::NewUser(const std::string& email, const std::string& device_guid) const {
  AddAccount(email);
  return SignIn(email, device_guid);
}

int AccountServer::AddDrive(const std::string& token, const JsonObject& record) const {
  return MustCall("POST", "/api/v1/drives/", token, JsonOf({{"guid", NewUUID()}, {"info", record}}))
      .NumberAt("id");
}

int AccountServer::AddTeamDrive(const std::string& maintainer_token,
                                const std::string& name) const {
  const int id = AddDrive(
      maintainer_token, JsonOf({{"item_type", "team"}, {"mount_info", JsonOf({{"name", name}})}}));
  Publish(maintainer_token, id);
  return id;
}

void AccountServer::Publish(const std::string& token, int drive) const {
  MustCall("POST", "/api/v1/drives/" + std::to_string(drive) + "/publish/", token);
}

std::vector<JsonObject> AccountServer::Drives(const std::string& token) const {
  return CopiesAt(MustCall("GET", "/api/v1/drives/", token), "list");
}

int AccountServer::Lock(const std::string& token, int drive, const std::string& path,
                        const std::string& device_guid) const {
  return MustCall("POST", kLockPath, token,
                  JsonOf({{"op", "file_lock"},
                          {"drive_id", drive},
                          {"device_guid", device_guid},
                          {"file_id", path},
                          {"file_path", path}}))
      .NumberAt("AERROR", -1);
}

int AccountServer::Unlock(const std::string& token, int drive, const std::string& path,
                          const std::string& device_guid, bool force) const {
  return MustCall("POST", kLockPath, token,
                  JsonOf({{"op", "file_unlock"},
                          {"drive_id", drive},
                          {"device_guid", device_guid},
                          {"file_id", path},
                          {"force", force}}))
      .NumberAt("AERROR", -1);
}

std::vector<JsonObject> AccountServer::Locks(const std::string& token, int drive) const {
  const JsonObject request = JsonOf({{"op", "file_lock_list"}, {"drive_id", drive}});
  return CopiesAt(MustCall("GET", kLockPath, token, request), "files");
}

std::vector<std::string> AccountServer::LockedPaths(const std::string& token, int drive) const {
  std::vector<std::string> paths;
  for (const JsonObject& file : Locks(token, drive)) paths.push_back(file.TextAt("file_id"));
  return paths;
}

}  // namespace test
