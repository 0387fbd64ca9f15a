// What Dropbox means by its refusals.
#include "connectors/dropbox/dropbox.h"

namespace DROPBOX_BIZ {
namespace {

using Row = RefusalTable::Row;

// What is in none of these, such as a full account or a name that Dropbox doesn't take, ends the
// request at once.
constexpr Row kRows[] = {
    {http::kConflict, "too_many_write_operations", Refused::kPassesSoon},
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kForbidden, "", Refused::kPassesSoon},  // from what stands before the service

    {http::kUnauthorized, "missing_scope", Refused::kNoRight},  // no new sign-in would help
    {http::kForbidden, RefusalTable::kAnyCode, Refused::kNoRight},
    {http::kConflict, "no_write_permission", Refused::kNoRight},
    {http::kConflict, "access_restricted", Refused::kNoRight},
    {http::kConflict, "restricted_content", Refused::kNoRight},
    {http::kConflict, "team_folder", Refused::kNoRight},  // is only changed by the team's admins

    {http::kConflict, "locked", Refused::kInTheWay},
    {http::kConflict, "conflict", Refused::kTaken},
};

// {".tag": "path", "path": {".tag": "conflict", ...}}: the first names what the request was about,
// and alone the reason.
RefusalTable::Reason Read(const _CURLRTN& refusal) {
  const JsonObject body = JsonObject::Parse(refusal.Body()).value_or(JsonObject());
  const std::string about = body.TextAt("error/.tag");
  const std::string words = body.TextAt("user_message/text", body.TextAt("error_summary"));
  return {.code = body.TextAt(("error/" + about + "/.tag").c_str(), about), .words = words};
}

constexpr RefusalTable kRefusals = {Read, kRows};

}  // namespace

const RefusalTable* DropboxBiz::refusals() const { return &kRefusals; }

}  // namespace DROPBOX_BIZ
