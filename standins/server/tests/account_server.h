// The real ts3server, with data of its own. Only inside tests/support/sandbox. A step that can't be
// done fails the running test. Link test_account_server.
//
//   test::AccountServer server;                    // every program of the sandbox now finds it
//   server.AddAccount("ann@example.org");          // her password is test::kAccountPassword
//   const std::string token = server.SignIn("ann@example.org");
//   const int id = server.AddDrive(token, record);
#pragma once

#include <sys/types.h>

#include <csignal>
#include <string>
#include <vector>

#include "common/json_object.h"
#include "tests/support/support.h"

namespace test {

inline constexpr char kAccountPassword[] = "correct horse+&=";

struct HttpReply {
  JsonObject Json() const;  // Null when the body is none.
  std::string Header(const std::string& name) const;

  int status = 0;  // 0: no answer
  std::string body;
  std::string headers;
};

// One request, without a proxy; a redirect is not followed.
HttpReply Fetch(const std::string& method, const std::string& url, const std::string& token = {},
                const std::string& body = {}, const std::string& device_secret = {});
// What a browser does whose user presses the one button of each page. Gives the last answer.
HttpReply Browse(const std::string& url);

class AccountServer {
 public:
  // kEmbedded: where the programs look without any setting. kElsewhere: on another port.
  enum class Place { kEmbedded, kElsewhere };

  // Returns when it answers.
  explicit AccountServer(Place place = Place::kEmbedded);
  ~AccountServer();

  int port() const { return port_; }
  std::string url() const { return "http://127.0.0.1:" + std::to_string(port_); }
  pid_t pid() const { return pid_; }
  const std::string& folder() const { return folder_.path(); }  // Of server.ini and server.dat.

  // After another Start the port and the data are the same.
  void Stop(int signal = SIGKILL);
  void Start();
  // Between the two it answers nothing, while its connections stay open.
  void Freeze() const;
  void Thaw() const;
  // How many connections to it are open; between requests, those of the channels.
  int Connections() const;

  // A value of its own server.ini, such as [RELEASE] VERSION.
  void Set(const std::string& section, const std::string& key, const std::string& value) const;
  // Writes its address into the user's server.ini, until it is destroyed.
  void MakeUsersServer();
  // Starts it again on a further address, which is not a loopback one, and gives that as
  // "HOST:PORT". Its self-signed certificate is cert.pem in folder().
  std::string ServeOtherMachines();

  // ---- Its commands ----

  platform::ToolResult Command(const std::vector<std::string>& words,
                               const std::string& input = {}) const;
  // `option`: "--two-factor" or "--social".
  void AddAccount(const std::string& email, const std::string& option = {}) const;
  void JoinTeam(const std::string& email, const std::string& team, bool maintainer = false) const;
  void Approve(const std::string& email) const;
  void SignOut(const std::string& email) const;

  // ---- As a client on another machine ----

  // `path` as "/api/v1/drives/". A null `body` is none.
  HttpReply Call(const std::string& method, const std::string& path, const std::string& token = {},
                 const JsonObject& body = {}) const;
  // The answer to a sign-in. A device's name is "name of " and its guid.
  JsonObject Login(const std::string& email, const std::string& password,
                   const std::string& device_guid, const std::string& device_secret = {}) const;
  // The token, also one that awaits approval.
  std::string SignIn(const std::string& email, const std::string& device_guid = "device-1") const;
  // AddAccount and SignIn.
  std::string NewUser(const std::string& email, const std::string& device_guid = "device-1") const;

  // Returns the id.
  int AddDrive(const std::string& token, const JsonObject& record) const;
  // One that has only a name, and is published.
  int AddTeamDrive(const std::string& maintainer_token, const std::string& name) const;
  void Publish(const std::string& token, int drive) const;
  // Each as {id, guid, info}.
  std::vector<JsonObject> Drives(const std::string& token) const;

  // Both return the "AERROR".
  int Lock(const std::string& token, int drive, const std::string& path,
           const std::string& device_guid = "device-1") const;
  int Unlock(const std::string& token, int drive, const std::string& path,
             const std::string& device_guid = "device-1", bool force = false) const;
  // The "files" of the list, and their paths, in ascending order.
  std::vector<JsonObject> Locks(const std::string& token, int drive) const;
  std::vector<std::string> LockedPaths(const std::string& token, int drive) const;

 private:
  void MustRun(const std::vector<std::string>& words, const std::string& input = {}) const;
  JsonObject MustCall(const std::string& method, const std::string& path, const std::string& token,
                      const JsonObject& body = {}) const;

  const TempDir folder_;
  const int port_;
  pid_t pid_ = 0;
  bool is_users_server_ = false;
};

}  // namespace test
