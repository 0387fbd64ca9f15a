// What the service knows of the product: its help topics and its latest version.
#include <array>
#include <cstdio>

#include "agent/tscore/request.h"
#include "common/places.h"
#include "common/text.h"

namespace {

constexpr int kMostTopicPages = 100;

std::array<unsigned, 3> VersionNumbers(const std::string& version) {
  std::array<unsigned, 3> numbers{};
  std::sscanf(version.c_str(), "%9u.%9u.%9u", &numbers[0], &numbers[1], &numbers[2]);
  return numbers;
}

}  // namespace

HelpTopics TSCore::GetHelpTopics() const {
  HelpTopics topics;
  std::string url = host_.api_server + "/api/v1/help_topics/" + kProductWord + "/";
  // An answer must not lead to another host, nor on without end.
  for (int page = 0; page < kMostTopicPages && url.starts_with(host_.api_server + "/"); ++page) {
    Request request(host_, "help_topics", url, "");
    if (request.Get() != AERROR::SUCCESS) break;
    for (const JsonObject& entry : request.json().ItemsAt("results")) {
      const auto names = tokenize(entry.TextAt("keyword"), ':');
      if (names.size() == 2) topics[names[0]].emplace(names[1], entry.NumberAt("id"));
    }
    url = request.json().TextAt("next");
  }
  return topics;
}

_UPDATEINFO TSCore::GetUpdateInfo(bool include_beta) const {
  Request request(host_, "version",
                  host_.api_server + "/api/v1/version/" + kProductWord + "/latest/", GetToken());
  request.curl().AddQuery("include_beta", include_beta ? "true" : "false");
  request.curl().AddQuery("version", kProductVersion);
  request.curl().AddQuery("os", GetUpdateOS());
  request.curl().AddQuery("osver", GetOSVersion());
  if (request.Get() != AERROR::SUCCESS) return {};
  const JsonObject& latest = request.json();
  const std::string version = latest.TextAt("version");
  if (!latest.Find("download_url") || !latest.Find("build") ||
      VersionNumbers(version) <= VersionNumbers(kProductVersion)) {
    return {};
  }
  return {version, latest.TextAt("release_note_url"), latest.TextAt("download_url"),
          latest.BoolAt("is_beta"), latest.BoolAt("force_update")};
}
