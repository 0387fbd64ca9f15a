// What the rename of a file does, decided from what is known before anything changes. Plain values
// and a function that asks nobody: NodeMove learns the facts, and carries out the plan.
#pragma once

#include <optional>

#include "filesystem/base/server_traits.h"

struct MoveFacts {
  // The upload of the replaced file could end over the renamed one.
  bool IsReplacedInTheWay() const;
  // The running upload ends under the old name, and the server then moves what has arrived. Else it
  // is to be ended before the rename, unless it must be heard out.
  bool MayUploadGoOn() const;
  // Only its answer tells what the server has got under the old name, which is then moved or
  // deleted.
  bool MustHearUploadOut() const;

  ServerTraits server;

  // ---- The file ----
  bool is_on_server = false;
  bool is_uploading = false;        // That goes on.
  bool awaits_only_answer = false;  // Of that upload: the server has got all of it.
  bool has_queued_upload = false;   // Behind that one.
  bool is_settled = false;          // It has no changes, and no program writes it.
  bool changes_folder = false;
  // Only these. What an upload leaves under the old name can't be deleted: to some servers that is
  // the new one, too. So the server moves it, before the next upload.
  bool changes_capitals = false;
  bool has_left_copy = false;  // A new file's uploads have left something there, or may yet do so.
  bool becomes_local = false;  // The server is not to learn of its new name.
  bool was_local = false;      // It was not to go up under its old name, but is under the new one.

  // ---- What has the new name ----
  enum class Replaced { kNone, kUnsent, kOnServer };
  Replaced replaced = Replaced::kNone;
  bool replaced_is_uploading = false;  // That could not be ended.
  // A move would delete it, with its shares and versions. The content can go up into it instead.
  bool replaced_is_to_stay = false;
  // What else the server has there: looked up only where its move would replace that. Of a name
  // that listings leave out it is most likely the user's own last save.
  enum class Unseen { kNothing, kSomething, kUnlisted };
  Unseen unseen = Unseen::kNothing;
};

struct MovePlan {
  // How the server learns of the file's new name.
  enum class Route {
    kDirect,    // By a call, now. Only this one can fail.
    kQueued,    // By a call that the PathOpChain makes.
    kDeferred,  // By a call after the running upload, and before the next.
    kUpload,    // By the next upload, if there is one.
    kNone,      // It is not to learn of it.
  };
  bool IsServerMove() const { return route != Route::kUpload && route != Route::kNone; }

  Route route = Route::kDirect;
  bool sends_content = false;      // The server has never had it under that name.
  bool deletes_old_copy = false;   // That under the old name, as it goes up into the replaced item.
  bool takes_spelling = false;     // The file is written as the replaced one is.
  bool frees_name = false;         // Of what a failed upload of the replaced file has left there.
  bool replaces_unlisted = false;  // The server's move may go over what no listing shows.
};

// Nothing when an upload that goes on could end up over the wrong file.
std::optional<MovePlan> PlanMove(const MoveFacts& facts);
