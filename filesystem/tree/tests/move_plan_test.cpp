// Which way the server learns of a file's new name, and what becomes of what it has.
#include "filesystem/tree/move_plan.h"

#include <gtest/gtest.h>

namespace {

using Replaced = MoveFacts::Replaced;
using Unseen = MoveFacts::Unseen;
using Route = MovePlan::Route;

// With these flags a rename inside one folder can be queued: the first case plans kQueued, while
// the same facts with kCloud give kDirect.
constexpr ServerTraits kWebDav{.ids_are_paths = true,
                               .ids_follow_names = true,
                               .rename_replaces = true,
                               .has_real_folders = true};
// Sets nothing, so the defaults of ServerTraits apply. The expectations for this server shift if
// one of those defaults changes.
constexpr ServerTraits kCloud{};

// Stands for PlanMove giving no plan. That differs from Route::kNone, which is a plan of its own,
// so the two must not be merged.
constexpr std::optional<Route> kRefused;

// Each row names just the facts that matter to it and leaves the others at their defaults. Rows
// are best read in pairs: "another name in its folder" and "with changes" differ in is_settled
// alone, and that turns kQueued into kDirect.
TEST(MovePlan, TheServerMovesWhatItHasAndTheRestGoesUp) {
  const struct {
    const char* what;
    MoveFacts facts;
    std::optional<Route> route;
  } cases[] = {
      {"another name in its folder",
       {.server = kWebDav, .is_on_server = true, .is_settled = true},
       Route::kQueued},
      {"where the new id is the server's to tell",
       {.server = kCloud, .is_on_server = true, .is_settled = true},
       Route::kDirect},
      {"to another folder",
       {.server = kWebDav, .is_on_server = true, .is_settled = true, .changes_folder = true},
       Route::kDirect},
      {"with changes", {.server = kWebDav, .is_on_server = true}, Route::kDirect},
      {"over a document",
       {.server = kWebDav,
        .is_on_server = true,
        .is_settled = true,
        .replaced = Replaced::kOnServer},
       Route::kDirect},
      {"over what somebody else has there",
       {.server = kWebDav, .is_on_server = true, .is_settled = true, .unseen = Unseen::kSomething},
       Route::kDirect},
      {"over a document with shares",
       {.server = kCloud,
        .is_on_server = true,
        .is_settled = true,
        .replaced = Replaced::kOnServer,
        .replaced_is_to_stay = true},
       Route::kUpload},
      {"a new file", {.server = kCloud}, Route::kUpload},
      {"to other capitals, when its first upload has left a part",
       {.server = kWebDav, .changes_capitals = true, .has_left_copy = true},
       Route::kDeferred},
      {"to a passing name of Office's",
       {.server = kWebDav, .is_on_server = true, .becomes_local = true},
       Route::kNone},

      {"while its upload runs",
       {.server = kCloud, .is_on_server = true, .is_uploading = true},
       Route::kDeferred},
      {"while its first upload runs", {.server = kWebDav, .is_uploading = true}, Route::kDeferred},
      {"while its first upload runs, to an id that nobody knows yet",
       {.server = kCloud, .is_uploading = true},
       Route::kUpload},
      {"while only the answer is to come that tells it",
       {.server = kCloud, .is_uploading = true, .awaits_only_answer = true},
       Route::kDeferred},
      {"while its upload runs and the next is queued",
       {.server = kCloud, .is_on_server = true, .is_uploading = true, .has_queued_upload = true},
       kRefused},
      {"while its upload runs, over a document that would first have to step aside",
       {.server = kCloud,
        .is_on_server = true,
        .is_uploading = true,
        .replaced = Replaced::kOnServer},
       kRefused},
      {"over a file whose first upload runs",
       {.server = kCloud, .replaced = Replaced::kUnsent, .replaced_is_uploading = true},
       kRefused},
      {"over a file whose first upload runs, to a known id",
       {.server = kWebDav, .replaced = Replaced::kUnsent, .replaced_is_uploading = true},
       Route::kUpload},
  };
  for (const auto& [what, facts, route] : cases) {
    const std::optional<MovePlan> plan = PlanMove(facts);
    // The route is read only if there is a plan; an empty optional then compares equal to
    // kRefused. EXPECT lets the later rows run after a mismatch.
    EXPECT_EQ(plan ? std::optional(plan->route) : kRefused, route) << what;
  }
}

// Whatever comes together.
TEST(MovePlan, WhatAFailureWouldHaveToUndoIsDoneOnlyWhereNoneCanCome) {
  // Nine bits make 512 patterns, each tried with three values of replaced: 1536 calls of PlanMove.
  for (unsigned bits = 0; bits < 1u << 9; ++bits) {
    // The shift binds tighter than the mask. With bits = 5, bit(0) and bit(2) are true and bit(1)
    // is false.
    const auto bit = [bits](int n) -> bool { return bits >> n & 1; };
    for (const Replaced replaced : {Replaced::kNone, Replaced::kUnsent, Replaced::kOnServer}) {
      // The masks keep out facts that contradict each other, such as a replaced file that uploads
      // when nothing is replaced. Facts not named here keep their defaults; a further one needs
      // its own bit and a higher loop bound.
      const MoveFacts facts{.server = bit(0) ? kWebDav : kCloud,
                            .is_on_server = bit(1),
                            .is_uploading = bit(2),
                            .has_queued_upload = bit(3),
                            .is_settled = bit(4),
                            .changes_folder = bit(5),
                            .was_local = !bit(1) && bit(6),
                            .replaced = replaced,
                            .replaced_is_uploading = replaced != Replaced::kNone && bit(7),
                            .replaced_is_to_stay = replaced == Replaced::kOnServer && bit(8)};
      const std::optional<MovePlan> plan = PlanMove(facts);
      if (!plan || plan->route != Route::kDirect) continue;
      // The printed bits give back the facts: 3 is kWebDav with a file that is on the server.
      EXPECT_FALSE(plan->sends_content || plan->deletes_old_copy) << bits;
      // A replaced document that has to stay needs another route, as in the kUpload row for a
      // document with shares.
      EXPECT_FALSE(facts.replaced_is_to_stay) << bits;
    }
  }
}

}  // namespace
