// The newest version, and the release notes.
#include "common/files.h"
#include "common/json_of.h"
#include "common/places.h"
#include "common/text.h"
#include "standins/server/api/api.h"

namespace server {
namespace {

constexpr char kNotesPath[] = "/product_history/Tessara3/";

Answer Latest(Api& api, const Request& request, const Device&) {
  std::optional<Release> release = api.settings.LatestRelease();
  if (!release || (release->beta && !EqualsIgnoreCase(request.query.Get("include_beta"), "true"))) {
    release = Release{.version = kProductVersion};
  }
  return Response::Json(JsonOf({{"version", release->version},
                                {"build", release->build},
                                {"download_url", release->download_url},
                                {"release_note_url", api.settings.PublicUrl() + kNotesPath},
                                {"is_beta", release->beta},
                                {"force_update", release->force}}));
}

Answer AboutVersion(Api& api, const Request& request, const Device&) {
  const std::optional<Release> release = api.settings.LatestRelease();
  return Response::Json(
      JsonOf({{"is_beta", release && release->beta && release->version == request.argument},
              {"release_note_url", api.settings.PublicUrl() + kNotesPath}}));
}

Answer ReleaseNotes(Api&, const Request&) {
  const auto notes = ReadWholeFile(GetResourcePath() + "release_notes.html");
  if (!notes) return Response::Page("There are no release notes.\n", 404);
  return Response{200, {{"Content-Type", "text/html; charset=utf-8"}}, *notes};
}

}  // namespace

void AddVersionRoutes(Api& api) {
  api.WithToken("GET", "/api/v1/version/Tessara3/latest/", Latest);
  api.WithToken("GET", "/api/v1/version/Tessara3/{}/", AboutVersion);
  api.Open("GET", kNotesPath, ReleaseNotes);
}

}  // namespace server
