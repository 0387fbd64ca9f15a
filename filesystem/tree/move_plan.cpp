#include "filesystem/tree/move_plan.h"

namespace {

using Replaced = MoveFacts::Replaced;
using Unseen = MoveFacts::Unseen;
using Route = MovePlan::Route;

// What the server has it moves. What it doesn't have goes up under the new name, as does a save
// over an item that a move would delete.
std::optional<Route> ChooseRoute(const MoveFacts& facts) {
  if (facts.IsReplacedInTheWay()) return std::nullopt;
  if (facts.becomes_local && facts.is_on_server) return Route::kNone;
  if (!facts.is_uploading) {
    if (!facts.is_on_server && facts.has_left_copy && facts.changes_capitals &&
        facts.server.has_real_folders && !facts.becomes_local)
      return Route::kDeferred;
    if (!facts.is_on_server || facts.replaced_is_to_stay) return Route::kUpload;
    // A file with changes needs the server's answer first: its upload depends on it. So does a
    // save, which a late refusal would undo. And the new id must be known beforehand.
    const bool may_wait = facts.server.ids_follow_names && facts.is_settled &&
                          !facts.changes_folder && facts.replaced == Replaced::kNone &&
                          facts.unseen == Unseen::kNothing;
    return may_wait ? Route::kQueued : Route::kDirect;
  }

  if (facts.MayUploadGoOn()) return Route::kDeferred;
  if (facts.is_on_server) return std::nullopt;
  return Route::kUpload;  // A new file begins again, under the new name.
}

}  // namespace

bool MoveFacts::MayUploadGoOn() const {
  const bool arrives = is_on_server || (server.ids_follow_names && !replaced_is_to_stay) ||
                       MustHearUploadOut() || (changes_capitals && server.has_real_folders);
  const bool is_name_free = server.rename_replaces || replaced == Replaced::kNone;
  return arrives && is_name_free && !becomes_local && !has_queued_upload;
}

bool MoveFacts::MustHearUploadOut() const {
  return !server.ids_are_paths && !is_on_server && awaits_only_answer;
}

bool MoveFacts::IsReplacedInTheWay() const {
  return replaced_is_uploading && !server.ids_follow_names &&
         (is_on_server || replaced == Replaced::kUnsent);
}

std::optional<MovePlan> PlanMove(const MoveFacts& facts) {
  const std::optional<Route> route = ChooseRoute(facts);
  if (!route) return std::nullopt;
  const bool replaces_item = facts.replaced == Replaced::kOnServer;
  const bool takes_over = route == Route::kUpload && replaces_item;
  return MovePlan{
      .route = *route,
      .sends_content = takes_over || facts.was_local,
      .deletes_old_copy = takes_over && facts.is_on_server,
      // What is written over must keep its very name, or there would be two.
      .takes_spelling = replaces_item && (route == Route::kUpload || facts.server.rename_replaces),
      .frees_name = facts.replaced == Replaced::kUnsent && !facts.server.rename_replaces,
      .replaces_unlisted = facts.replaced == Replaced::kNone && facts.unseen == Unseen::kUnlisted,
  };
}
