#include "common/servers.h"

#include <unistd.h>

#include "common/path.h"
#include "common/places.h"
#include "common/text.h"
#include "platform/profile.h"

namespace {

std::string ChosenUrl() {
  return ReadProfileValue("SERVER", "URL", GetServerIniPath()).value_or("");
}

}  // namespace

std::string GetServerIniPath() { return GetSettingsPath("server.ini"); }

int GetServerPort(const std::string& ini_path) {
  const int port = GetPrivateProfileInt("SERVER", "PORT", 0, ini_path);
  return port > 0 && port <= 65535 ? port : 23000 + getuid() % 4000;
}

bool UsesEmbeddedServer() { return ChosenUrl().empty(); }

std::string GetServerUrl() {
  const std::string url = ChosenUrl();
  return url.empty() ? "http://127.0.0.1:" + std::to_string(GetServerPort())
                     : remove_tail_slashes(url);
}

std::string GetPushUrl() { return PushUrlOf(GetServerUrl()); }

std::string PushUrlOf(const std::string& server_url) {
  std::string url = remove_tail_slashes(server_url) + "/";
  if (AsciiLower(url).starts_with("https://")) return url.replace(0, 5, "wss");
  if (AsciiLower(url).starts_with("http://")) return url.replace(0, 4, "ws");
  return url;
}
