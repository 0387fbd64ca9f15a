// What Dropbox means by its refusals.
#include <algorithm>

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

// Its own words are for programs: "path/insufficient_space/..".
constexpr std::pair<std::string_view, const char*> kWords[] = {
    {"insufficient_space", "There is no space left in this Dropbox."},
    {"insufficient_quota", "There is no space left in this Dropbox."},
    {"no_write_permission", "You may read this folder, but not change it."},
    {"access_restricted", "The team's administrators don't allow this."},
    {"restricted_content", "Dropbox has restricted this file."},
    {"team_folder", "Only the team's administrators can move or delete a team folder."},
    {"disallowed_name", "Dropbox takes no file of this name."},
    {"malformed_path", "Dropbox takes no such name."},
    {"locked", "Somebody has locked this file."},
    {"too_many_files", "Dropbox moves or deletes no more than 10,000 files at once."},
    {"cant_move_shared_folder", "Dropbox doesn't move a shared folder there."},
    {"cant_nest_shared_folder", "Dropbox puts no shared folder into another."},
    {"cant_transfer_ownership", "There it would belong to somebody else."},
    {"missing_scope", "The sign-in lacks a permission that this needs."},
};

std::string WordsFor(const std::string& code, const JsonObject& body) {
  const auto known = std::ranges::find(kWords, code, [](const auto& entry) { return entry.first; });
  const std::string words =
      known == std::end(kWords) ? body.TextAt("error_summary") : known->second;
  return body.TextAt("user_message/text", words);
}

// {".tag": "path", "path": {".tag": "conflict", ...}}: the first names what the request was about,
// and alone the reason.
RefusalTable::Reason Read(const _CURLRTN& refusal) {
  const JsonObject body = JsonObject::Parse(refusal.Body()).value_or(JsonObject());
  const std::string about = body.TextAt("error/.tag");
  const std::string code = body.TextAt(("error/" + about + "/.tag").c_str(), about);
  return {.code = code, .words = WordsFor(code, body)};
}

constexpr RefusalTable kRefusals = {Read, kRows};

}  // namespace

const RefusalTable* DropboxBiz::refusals() const { return &kRefusals; }

}  // namespace DROPBOX_BIZ
