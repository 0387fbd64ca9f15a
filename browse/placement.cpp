#include "browse/placement.h"

#include "browse/shim_logger.h"
#include "common/aside_name.h"
#include "common/content_comparison.h"
#include "common/deadline.h"
#include "common/folder_link.h"
#include "common/http/backoff.h"
#include "common/local_file_io.h"
#include "common/local_transfer.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/rfc3339.h"

namespace tsbr {
namespace {

// Sent about as soon as another question is answered.
constexpr long long kSmallFile = 256 << 10;

// As long as a drive's file waits for a server that refuses it for now.
constexpr std::chrono::seconds kLongestBusy(20);
constexpr std::chrono::seconds kLongestPause(8);

using File = std::optional<_FS_FILE_V2>;

AERROR CompareFrom(long long begin, const _FS_FILE_V2& file, IProtocol_V2& protocol,
                   LocalFileIo& ours) {
  const auto silent = std::make_shared<_FS_HANDLE>();  // The progress is the upload's.
  silent->context = file.ctx;
  return CompareContent(protocol, file.id, begin, file.size, ours, silent);
}

enum class Standing {
  kPlaced,   // Our file has the name.
  kRefused,  // It hasn't, and nothing of it is left. What had the name still has it.
  kTaken,    // The same, but another file has come to have the name.
  kGone,     // It was there as a whole, and somebody has taken it away.
  kUnknown   // The server doesn't say. The note stays.
};

// One upload's files on the server, from the whole draft to the last step.
class Swap {
 public:
  Swap(const ServerFiles& server, HeldNote& note) : server_(server), note_(note) {}

  // From a known start: the draft is whole, and the name is free or the old file's.
  AERROR Run(_FS_FILE_V2 draft, _FS_FILE_V2* placed, std::string* message) {
    File old = note_->old;
    if (old) {
      UploadNote moving = *note_;
      moving.aside = MakeAsideName(note_->name);
      note_.Change(moving);
      if (const AERROR result = server_.Rename(*old, moving.aside, message)) return result;
      if (HasChanged(*old)) {
        std::ignore = server_.Rename(*old, note_->name, nullptr);  // Else PutRight does it.
        return AERROR::ALREADY_EXISTS;
      }
    }
    if (const AERROR result = server_.Rename(draft, note_->name, message)) return result;
    *placed = draft;
    // Else the note stays, and the old file goes at the next use of the drive; but not one that
    // somebody has saved into while the rename waited. That keeps the name to which it stepped
    // aside.
    if (!old || (!HasChanged(*old) && server_.Delete(*old) == AERROR::SUCCESS)) note_.Drop();
    return AERROR::SUCCESS;
  }

  // From wherever it has been left. A refusal, a line that broke before the server did it and one
  // that broke before it said so look alike, so the server is asked what is there.
  Standing PutRight(_FS_FILE_V2* placed, bool may_try_again = true) {
    File named, draft, aside;
    if (!Look(note_->name, &named) || !Look(note_->draft, &draft) || !Look(note_->aside, &aside))
      return Standing::kUnknown;

    // Where it stood aside for long, somebody may have found and saved it.
    const bool untouched = aside && IsOld(*aside);
    // The old file gets its name back first, so that a new try begins as the first one did.
    bool is_old = named && note_->old && server_.IsSame(*named, *note_->old);
    if (aside && !named && draft) {
      if (server_.Rename(*aside, note_->name, nullptr) != AERROR::SUCCESS)
        return Standing::kUnknown;
      named = std::exchange(aside, std::nullopt);
      is_old = untouched;
    }
    const bool whole = note_->whole && draft && draft->size == note_->size;
    if (whole && may_try_again && (is_old || !named)) {
      UploadNote again = *note_;
      again.old = named;
      note_.Change(again);
      if (Run(*draft, placed, nullptr) == AERROR::SUCCESS) return Standing::kPlaced;
      return PutRight(placed, false);
    }

    const bool ours = note_->whole && !draft && named && !is_old && named->size == note_->size;
    const bool gone = note_->whole && !draft && !named && !aside;
    if (aside && !named) {
      if (server_.Rename(*aside, note_->name, nullptr) != AERROR::SUCCESS)
        return Standing::kUnknown;
    } else if (aside && ours && untouched && server_.Delete(*aside) != AERROR::SUCCESS) {
      return Standing::kUnknown;
    }
    if (draft && server_.Delete(*draft) != AERROR::SUCCESS) return Standing::kUnknown;
    note_.Drop();
    if (ours) *placed = *named;
    if (ours) return Standing::kPlaced;
    if (gone) return Standing::kGone;
    return named && !is_old ? Standing::kTaken : Standing::kRefused;
  }

 private:
  // Whether a file that stands aside is the version that did so, as far as the server tells.
  bool IsOld(const _FS_FILE_V2& aside) const {
    return !server_.renames_keep_times() || !note_->old || server_.IsSame(aside, *note_->old);
  }

  // Somebody may have saved it in the last moment, or still be at it.
  bool HasChanged(const _FS_FILE_V2& old) const {
    _FS_FILE_V2 now;
    return server_.renames_keep_times() &&
           server_.LookUp(old.id, kAttrFile, &now) == AERROR::SUCCESS && !IsOld(now);
  }

  // False when the server doesn't tell.
  bool Look(const std::string& name, File* file) const {
    if (name.empty()) return true;
    _FS_FILE_V2 found;
    const std::string id = JoinPath(note_->folder, name);
    const AERROR result = server_.LookUp(id, kAttrFile, &found);
    if (IsNotFound(result)) return true;
    if (result != AERROR::SUCCESS) return false;
    found.id = id;
    found.name = name;
    found.parent = note_->folder;
    *file = found;
    return true;
  }

  const ServerFiles& server_;
  HeldNote& note_;
};

}  // namespace

Placement::Placement(Storage& storage, std::shared_ptr<_FS_HANDLE> handle, PlacementOrder order)
    : storage_(storage),
      server_(*storage.protocol),
      handle_(std::move(handle)),
      order_(std::move(order)) {}

AERROR Placement::Run(_FS_FILE_V2* placed, std::string* message) {
  AdoptEarlierAttempt();
  const AERROR result =
      server_.writes_in_place() ? SendBeside(placed, message) : SendOver(placed, message);
  if (there_) {
    *placed = *there_;
    return AERROR::SUCCESS;
  }
  if (result == AERROR::SUCCESS || result == AERROR::ALREADY_EXISTS || !handle_->IsOpened())
    return result;
  // Few servers have a word of their own for a folder that is gone.
  _FS_FILE_V2 folder;
  if (!IsNotFound(server_.LookUp(order_.folder, kAttrFolder, &folder))) return result;
  if (message) message->clear();
  return AERROR::PATH_NOT_FOUND;
}

// What it has left may get its name only now. Then that file is ours to replace, should the local
// one have changed since.
void Placement::AdoptEarlierAttempt() {
  for (const auto& [source, placed] : PutLeftoversRight(storage_, order_.folder)) {
    _FS_FILE_V2 found;
    if (placed.name != order_.name || source != order_.path) continue;
    if (server_.LookUp(placed.id, kAttrFile, &found) != AERROR::SUCCESS) continue;
    found.id = placed.id;
    found.name = placed.name;
    found.parent = order_.folder;
    order_.replaced = found;
  }
}

AERROR Placement::CheckName(long long sent) {
  _FS_FILE_V2 found;
  if (order_.replaced) {
    const AERROR result = server_.LookUp(order_.replaced->id, kAttrFile, &found);
    if (result != AERROR::SUCCESS && !IsNotFound(result)) return result;
    if (result == AERROR::SUCCESS) {
      const bool unchanged = server_.IsSame(found, *order_.replaced);
      return unchanged ? AERROR::SUCCESS : CheckContent(found, sent);
    }
    if (sent > 0) return AERROR::SUCCESS;
    order_.replaced.reset();  // Somebody has deleted it, and anything there now is new.
  }
  // The other services refuse a taken name themselves, or keep both files.
  if (!server_.ids_are_paths()) return AERROR::SUCCESS;
  const AERROR result = server_.LookUp(JoinPath(order_.folder, order_.name), kAttrFile, &found);
  if (IsNotFound(result)) return AERROR::SUCCESS;
  return result == AERROR::SUCCESS ? CheckContent(found, sent) : result;
}

// `found` is not what the upload may replace. But it may be the upload's own.
AERROR Placement::CheckContent(const _FS_FILE_V2& found, long long sent) {
  LocalFileIo ours;
  if (!ours.OpenForReading(order_.path)) return AERROR::FILE_OPEN_FAILED;
  // Some servers write in place and don't say so. What arrived last will do.
  constexpr long long kEnd = 64 << 10;
  if (sent > 0 && found.size <= sent)
    return CompareFrom(std::max(0LL, found.size - kEnd), found, server_.protocol(), ours);
  if (found.size == ours.size() &&
      CompareFrom(0, found, server_.protocol(), ours) == AERROR::SUCCESS) {
    there_ = found;
  }
  return AERROR::ALREADY_EXISTS;
}

AERROR Placement::Send(const std::string& name, UploadRules rules, _FS_FILE_V2* sent,
                       std::string* message) {
  _FS_FILE_V2 file;
  if (order_.replaced && name == order_.name) file = *order_.replaced;
  file.attr = kAttrFile;
  file.name = name;
  file.parent = order_.folder;
  // Some services store it, and with the old one the new content would pass for the old.
  file.mtime = TimeToRFC3339(time(nullptr));
  const AERROR result =
      UploadFromFile(server_.protocol(), handle_, order_.folder, file, order_.path, message, rules);
  *sent = file;
  return result;
}

AERROR Placement::SendOver(_FS_FILE_V2* placed, std::string* message) {
  if (const AERROR refusal = CheckName(0)) return refusal;
  if (order_.replaced && storage_.type == "google_photo") return AERROR::NOT_SUPPORTED;
  UploadRules rules;
  if (!order_.replaced) rules.flag = UPLOAD_FLAG::kNewName;
  rules.confirm = [this](ICacheIO&, long long sent) {
    return sent < kSmallFile ? AERROR::SUCCESS : CheckName(sent);
  };
  AERROR result = Send(order_.name, rules, placed, message);
  // The server is busy, or defends itself against many requests.
  const Deadline patience(RetryPause(kLongestBusy));
  for (std::chrono::seconds pause(1); MayCallAgain(result) && !patience.HasPassed();
       pause = std::min(2 * pause, kLongestPause)) {
    if (!WaitBeforeRetry(pause, [this] { return !handle_->IsOpened(); })) break;
    // Somebody may have taken the name meanwhile.
    if (const AERROR refusal = CheckName(0)) return refusal;
    result = Send(order_.name, rules, placed, message);
  }
  if (result == AERROR::SUCCESS || !handle_->IsOpened()) return result;
  // The name may be the reason, or only the answer be lost.
  AERROR why = CheckName(0);
  _FS_FILE_V2 found;
  const bool may_be_taken = result == AERROR::ALREADY_EXISTS || !server_.keeps_twins();
  if (why == AERROR::SUCCESS && !order_.replaced && may_be_taken &&
      server_.Find(order_.folder, order_.name, &found) == AERROR::SUCCESS)
    why = CheckContent(found, 0);
  return why == AERROR::ALREADY_EXISTS ? why : result;
}

AERROR Placement::SendBeside(_FS_FILE_V2* placed, std::string* message) {
  const std::optional<long long> size = UploadSourceSize(order_.path);
  if (!size) return AERROR::FILE_OPEN_FAILED;
  const bool is_drop_box = storage_.is_drop_box;
  // Rather than after hours; and for a file that goes directly nobody asks later.
  if (order_.replaced || is_drop_box || *size > kSmallFile) {
    if (const AERROR refusal = CheckName(0)) return refusal;
  }
  if (!order_.replaced && is_drop_box) return Send(order_.name, {}, placed, message);
  // It would become a file, and its target stay as it is.
  if (order_.replaced && order_.replaced->ctx == kLinkContext) return AERROR::NOT_SUPPORTED;

  HeldNote note(storage_.notes, {.source = order_.path,
                                 .folder = order_.folder,
                                 .name = order_.name,
                                 .draft = MakeDraftName(order_.name),
                                 .size = *size,
                                 .old = order_.replaced});
  Swap swap(server_, note);
  _FS_FILE_V2 draft;
  AERROR result = Send(note->draft, {}, &draft, message);
  if (result == AERROR::SUCCESS && !handle_->IsOpened()) result = AERROR::INVALID_HANDLE;
  if (result == AERROR::SUCCESS) result = CheckName(0);
  // What comes next shall arrive under its own name.
  if (result == AERROR::FILE_NOT_FOUND) storage_.is_drop_box = true;
  if (result != AERROR::SUCCESS) {
    // A server that answers and yet hasn't taken the file may well be full: some then just hang up.
    const bool answers = swap.PutRight(placed) != Standing::kUnknown;
    const bool unclear = result == AERROR::TIMEDOUT || result == AERROR::CAN_NOT_MAKE;
    return answers && unclear ? AERROR::FILE_WRITE_FAILED : result;
  }

  UploadNote whole = *note;
  whole.old = order_.replaced;
  whole.whole = true;
  whole.size = draft.size;
  note.Change(whole);
  result = swap.Run(draft, placed, message);
  if (result == AERROR::SUCCESS) return result;
  switch (swap.PutRight(placed)) {
    case Standing::kPlaced:
      return AERROR::SUCCESS;
    case Standing::kTaken:
      return AERROR::ALREADY_EXISTS;
    case Standing::kUnknown:
      return result;
    case Standing::kGone:  // Sent again, it would be printed twice.
      storage_.is_drop_box = true;
      if (message) *message = kGoneOnArrival;
      return AERROR::FILE_NOT_FOUND;
    case Standing::kRefused:
      break;
  }
  if (order_.replaced) return result;
  _FS_FILE_V2 folder;
  if (server_.Find(order_.folder, order_.name, &folder) == AERROR::SUCCESS)
    return AERROR::ALREADY_EXISTS;
  // A drop box takes files and nothing else. If this is refused too, it was for the name.
  const AERROR direct = Send(order_.name, {}, placed, message);
  if (direct == AERROR::SUCCESS) storage_.is_drop_box = true;
  return direct;
}

std::vector<LatePlacement> PutLeftoversRight(Storage& storage,
                                             const std::optional<std::string>& folder) {
  std::vector<LatePlacement> all_placed;
  if (storage.notes.empty()) return all_placed;
  const ServerFiles server(*storage.protocol);
  for (HeldNote& note : TakeAbandonedNotes(storage.notes, folder)) {
    _FS_FILE_V2 placed;
    const Standing standing = Swap(server, note).PutRight(&placed);
    if (standing == Standing::kPlaced) all_placed.push_back({note->source, placed});
    ShimLogger::Instance().Note("an unfinished upload was looked after, standing=" +
                                std::to_string(static_cast<int>(standing)));
  }
  return all_placed;
}

}  // namespace tsbr
