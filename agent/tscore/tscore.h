// The client of the account service, for the agent and for the widget libraries.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/aerror.h"
#include "common/http/proxy.h"
#include "common/json_object.h"

// A version that is newer than the running one. Without one, all of it is empty.
struct _UPDATEINFO {
  std::string version;
  std::string release_note_url;
  std::string download_url;
  bool is_beta = false;
  bool force_update = false;
};

struct UserInfo {
  // {"email", "license": {"multi_user"}, "is_team_maintainer"}
  static UserInfo FromJson(const JsonObject& json);
  JsonObject ToJson() const;

  std::string email;
  bool multi_user = false;  // False for a personal account.
  bool is_team_maintainer = false;
};

// A drive as the account service keeps it.
struct ServerDrive {
  std::string id;  // Digits.
  std::string guid;
  JsonObject info;
};

// Page name -> control name -> topic id.
using HelpTopics = std::map<std::string, std::map<std::string, int>>;

// One account's conversation with the service. Every operation may be called from any thread; those
// that ask the service block until it has answered or the host's time limit is over.
//
// Unless it says otherwise, a request gives SUCCESS; SERVER_NOT_FOUND when no usable answer came;
// AUTH_FAILED when the token was refused, and for nothing else; ACCESS_DENIED when the account may
// not do that; FILE_NOT_FOUND for an unknown drive; ALREADY_EXISTS for a name that is taken;
// INVALID_PARAMETER for a request that the service could not use.
class TSCore {
 public:
  // What the program around it provides. The functions are called on the asking thread.
  struct Host {
    std::string api_server;               // Empty: the default of common/servers.h.
    std::function<std::string()> locale;  // For the next request. Without it "en".
    // Tells the user, in plain text, why a sign-in has failed. May be empty.
    std::function<void(const std::string& message)> show_error;
    // The proxy for the next request. Without it the environment's is used.
    std::function<ProxySettings()> proxy;
    std::chrono::seconds time_limit{10};
  };

  TSCore();
  explicit TSCore(Host host);

  // ---- Signing in ----

  // SUCCESS; AUTH_WAIT_FOR_APPROVAL, with the token kept as the temporary one; AUTH_FAILED when it
  // was refused; SERVER_NOT_FOUND when the request failed.
  AERROR Login(const std::string& email, const std::string& password);
  // Whether the sign-in of the temporary token has been approved. False on any error.
  bool IsActivatedDevice() const;
  void MoveTempTokenToToken();

  std::string GetToken() const;
  void SetToken(const std::string& token);
  std::string GetSession() const;
  void SetSession(const std::string& session);
  UserInfo GetUserInfo() const;  // Empty until it is set or refreshed.
  void SetUserInfo(const UserInfo& user);

  // Fetches the user's information and the session key.
  AERROR Refresh();
  // Has the service make the token void.
  AERROR Logout() const;
  // Proves the token to the web pages at `address` (empty: the API's) without showing it. Empty on
  // failure.
  std::string GetSSOToken(std::string address) const;
  // Whether the service answers at all. It gives up within a second once `abort` answers true.
  bool IsReachable(std::function<bool()> abort) const;

  // ---- The account's drives. `drive` becomes what the service has stored. ----

  AERROR GetDrives(std::vector<ServerDrive>& drives) const;
  AERROR AddDrive(ServerDrive& drive) const;  // Its id is not looked at.
  AERROR EditDrive(ServerDrive& drive) const;
  AERROR DeleteDrive(const std::string& id) const;
  AERROR SetPublished(ServerDrive& drive, bool published) const;  // Only its id is looked at.

  // ---- The product ----

  std::string GetAPIServer() const { return host_.api_server; }  // Without a last "/".
  HelpTopics GetHelpTopics() const;
  _UPDATEINFO GetUpdateInfo(bool include_beta) const;

  // ---- Texts for storage, in the format of tsEncode ----

  static std::string Crypt(const std::string& text, const std::string& key_text);
  // Cut at the first zero byte; empty on failure.
  static std::string Decrypt(const std::string& text, const std::string& key_text);
  std::string EncodeToken() const;  // The token, under the device's id.

  // ---- This computer ----

  // A GUID that is the same for every program of the user. Empty when it can't be had.
  static std::string QueryDeviceID();
  static std::string GetHostName();
  static std::string GetOS();
  static std::string GetOSVersion();
  static std::string GetUpdateOS();

 private:
  class Request;

  Host host_;  // Never changed after construction.
  mutable std::mutex mutex_;
  std::string token_, temp_token_, session_;
  UserInfo user_;
};
