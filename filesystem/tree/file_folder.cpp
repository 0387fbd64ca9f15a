// What programs do with a folder: find a name in it, read it, make one, and see that it is empty.
#include <algorithm>
#include <optional>

#include "common/log.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/folder_request.h"
#include "filesystem/serverops/path_op_ticket.h"
#include "filesystem/serverops/server_return.h"
#include "filesystem/tree/file.h"
#include "filesystem/tree/foreground_listing.h"
#include "filesystem/tree/tree_context.h"

AERROR File::FetchList(bool force) {
  if (!IsFolder()) return AERROR::INVALID_DIRECTORY;
  const auto connector = GetProtocol();
  if (!connector) return listing().Fetch(force);
  // Not about this folder, where there is another item: it may be all that can't be listed.
  const auto look = [self = Self(), connector] {
    const auto parent = self->GetParent();
    const AERROR result = AskAbout(*connector, (parent ? parent : self)->ItemToAskFor());
    return IsNoWord(result) ? result : AERROR::SUCCESS;
  };
  const AERROR result = ServerReturn::Instance().Persist(
      *connector, [&] { return listing().Fetch(force); }, look);
  if (MayBeOutage(result)) ReportError(FS_EVENT::kReadDir, result, "");
  return result;
}

AERROR File::RefreshFolder() {
  TS_LOG(DEBUG, kLogFileSystem, "%s", __func__);
  if (!IsFolder()) return AERROR::INVALID_DIRECTORY;
  listing().Refresh();
  return AERROR::SUCCESS;
}

void File::RelistIfOwed() {
  for (auto folder = Self(); folder; folder = folder->GetParent()) folder->listing().RelistIfOwed();
}

void File::EndChildUpload() {
  listing().EndUpload();
  RelistIfOwed();
}

AERROR File::GetFile(const std::string& name, bool force_list, std::shared_ptr<File>* child) {
  child->reset();
  // The desktop asks for these in every folder that it shows.
  if (!IsFolder() || name == ".localized" || name == ".Trashes") {
    *child = GetFileWithNoFetch(name);
    return *child ? AERROR::SUCCESS : AERROR::FILE_NOT_FOUND;
  }
  const AERROR listed = FetchList(force_list);
  const auto find = [&] {
    if (GetState() != FILE_STATE::DELETE_PENDING) *child = GetFileWithNoFetch(name);
    return *child != nullptr;
  };
  if (find() || (listing().AwaitIfDue() && find())) return AERROR::SUCCESS;
  if (IsNotFound(listed)) return AERROR::FILE_NOT_FOUND;
  // A drop box: who may not list it may still know a name in it, or put in a new one.
  if (listed == AERROR::ACCESS_DENIED && server().ids_are_paths) {
    const AERROR found = FindUnlisted(name, 0);
    if (found == AERROR::ALREADY_EXISTS && find()) return AERROR::SUCCESS;
    return found == AERROR::SUCCESS ? AERROR::FILE_NOT_FOUND : found;
  }
  return listed == AERROR::SUCCESS ? AERROR::FILE_NOT_FOUND : listed;
}

bool File::AwaitNews() {
  const auto folder = GetParent();
  const bool may_be_old = !IsFolder() && HasServerId() && !IsOfflineOnly() && IsAtRest();
  return may_be_old && folder && folder->listing().AwaitIfDue();
}

void File::AwaitTrueTime(const std::string& program) {
  if (!IsShownTimeDoubtful() || !tree_->time_questions.Take(program)) return;
  const auto asked = std::chrono::steady_clock::now();  // A sleep of the machine is no slow answer.
  ConfirmShownTime();
  tree_->time_questions.Charge(program, std::chrono::steady_clock::now() - asked);
}

bool File::MayBeUnlisted(const std::string& name) const {
  return name.starts_with('.') && !tree_->has_listed_dot_name && server().may_hide_dot_names;
}

AERROR File::CheckUnlistedName(const std::string& name, const Patience& patience) {
  // What the server still has there is being deleted or moved away by this drive.
  const bool is_free =
      !MayBeUnlisted(name) ||
      PathOpChain::Instance().IsPending(GetMountPoint(), JoinPath(BuildServerId(), name));
  return is_free ? AERROR::SUCCESS : FindUnlisted(name, 0, patience);
}

AERROR File::FindUnlisted(const std::string& name, unsigned kind, const Patience& patience) {
  const auto connector = GetProtocol();
  if (!connector) return AERROR::SUCCESS;
  const auto found = std::make_shared<_FS_FILE_V2>();
  _FS_FILE_V2 like;
  like.attr = kind;
  const auto look = [connector, id = JoinPath(BuildServerId(), name), like, found] {
    return LookUpItem(*connector, id, like, found.get());
  };
  const AERROR result =
      FolderRequest::Explain(ServerReturn::Instance().Ask(*connector, look, patience));
  if (result != AERROR::SUCCESS) return IsNotFound(result) ? AERROR::SUCCESS : result;
  found->name = name;
  if (const auto child = found->id.empty() ? nullptr : AddChild(found.get()))
    child->NotifyAppeared();
  return AERROR::ALREADY_EXISTS;
}

AERROR File::readdir_fuse(void* buffer, DirFiller filler) {
  const auto parent = GetParent();
  return ReadEntries(buffer, filler, parent ? parent : Self());
}

AERROR File::ReadEntries(void* buffer, DirFiller filler, const std::shared_ptr<File>& above) {
  if (!IsFolder()) return AERROR::INVALID_DIRECTORY;
  if (!GetProtocol()) return AERROR::FAILED;
  tree_->list_ahead.BeginRead(*this);
  const AERROR listed = FetchList(false);
  listing().AwaitIfDue();
  tree_->list_ahead.EndRead(*this);
  if (listed != AERROR::SUCCESS) return listed;
  const Nodes entries = SnapshotChildren();
  // A rename above has put another node in its place, which the caller finds under the new path.
  if (GetState() == FILE_STATE::DELETE_PENDING) return AERROR::FILE_NOT_FOUND;
  listing().NoteReadByProgram();

  const auto fill = [&](File& node, const std::string& name) {
    struct stat attributes {};
    node.getattr(&attributes);  // Which never fails.
    return filler(buffer, name.c_str(), &attributes, 0) == 0;
  };
  const auto parent = GetParent();
  if (!fill(*this, ".") || (above && !fill(*above, ".."))) return AERROR::SUCCESS;
  for (const auto& child : entries) {
    const std::string name = child->SnapshotFilename();
    if (!parent && IsHiddenMountPath(NameKey(name))) continue;
    if (!fill(*child, name)) break;
  }
  return AERROR::SUCCESS;
}

AERROR File::CreateDirectory(const std::string& name) {
  const auto connector = GetProtocol();
  if (!connector) return AERROR::FAILED;
  if (GetFileWithNoFetch(name)) return AERROR::ALREADY_EXISTS;
  const std::string id = BuildServerId();
  // A folder that is still to be deleted may wait for an upload, and no program waits for that.
  PathOpChain::Instance().TakeBackFolderDelete(GetMountPoint(), JoinPath(id, name));
  if (GetFileWithNoFetch(name)) return AERROR::SUCCESS;
  // A file of this name may still be on its way off the server.
  std::optional<PathOpTicket> ticket;
  ticket.emplace(GetMountPoint(), JoinPath(id, name), UploadDrainBudgetMs());
  if (!ticket->ready() || !FolderRequest::BeginSending()) return AERROR::TIMEDOUT;
  _FS_FILE_V2 item;
  item.name = name;
  item.attr = kAttrFolder | kAttrNoLongPause;
  std::string message;
  bool is_lost = false;  // The answer to one of these.
  const auto make = [&] {
    const AERROR made = CallProtocol(*connector, &message, [&](char** msg) {
      return connector->CreateDirectory(id.c_str(), &item, msg);
    });
    is_lost |= MayBeOutage(made);
    return made;
  };
  const bool has_path = server().ids_are_paths;
  const auto look = [connector, id, name, has_path] {
    _FS_FILE_V2 folder;
    folder.attr = kAttrFolder;
    if (!has_path) {
      // The listing would wait for as long as a busy service asks, and pass for unanswered.
      const AERROR asked = LookUpItem(*connector, id, folder, &folder);
      return asked == AERROR::RETRY ? asked : CheckNameFree(*connector, id, name);
    }
    const AERROR found = LookUpItem(*connector, JoinPath(id, name), folder, &folder);
    if (IsNotFound(found)) return AERROR::SUCCESS;
    return found == AERROR::SUCCESS ? AERROR::ALREADY_EXISTS : found;
  };
  // Who copies a folder leaves out all that belongs into one that he can't make.
  const Patience patience{.busy = std::chrono::seconds(60)};
  AERROR result = ServerReturn::Instance().Persist(*connector, make, look, patience);
  if (is_lost && result != AERROR::SUCCESS) {
    if (!has_path) ticket.reset();  // A listing passes over what is being changed.
    if (!MayBeOutage(result)) {
      static_cast<void>(has_path ? FindUnlisted(name, kAttrFolder) : listing().Fetch(true));
    }
    // Somebody else's of this very moment is as good while it is empty.
    if (const auto made = GetFileWithNoFetch(name))
      return made->ConfirmEmpty() == AERROR::SUCCESS ? AERROR::SUCCESS : AERROR::ALREADY_EXISTS;
  }
  // Somebody else may have made it since the last listing.
  constexpr AERROR kMayExist[] = {AERROR::ALREADY_EXISTS, AERROR::CAN_NOT_MAKE,
                                  AERROR::FOLDER_CREATION_FAILED};
  if (std::ranges::count(kMayExist, result) && server().ids_are_paths &&
      FindUnlisted(name, kAttrFolder) == AERROR::ALREADY_EXISTS) {
    return AERROR::ALREADY_EXISTS;
  }
  if (result != AERROR::SUCCESS) {
    ReportError(FS_EVENT::kCreateDirectory, result, message);
    return result;
  }

  item.name = name;
  item.attr = (item.attr & ~(kAttrFile | kAttrNoLongPause)) | kAttrFolder;
  const auto folder = AddChild(&item);
  if (!folder || !folder->IsFolder()) return AERROR::PATH_NOT_FOUND;
  folder->EditData([now = StatTimeToText(time(nullptr))](_FS_FILE_EXT& data) {
    for (std::string* const untold : {&data.ctime, &data.atime, &data.mtime}) {
      if (untold->empty()) *untold = now;
    }
  });
  folder->listing().MarkNewAndEmpty();
  folder->SetState(FILE_STATE::NORMAL);
  folder->NoteOwnChange();
  folder->NotifyAppeared();
  return AERROR::SUCCESS;
}

void File::Undelete() {
  const std::shared_ptr<File> folder = GetParent();
  if (!folder) return;
  leftovers().UnmarkUnlinked();
  SetState(FILE_STATE::NORMAL);
  folder->children().Put(NameKey(SnapshotFilename()), Self());
  Register();
  listing().Forget();  // Somebody else may have used it.
  NoteOwnChange();
  NotifyAppeared();
}

AERROR File::ConfirmEmpty() {
  if (!IsFolder()) return AERROR::INVALID_DIRECTORY;
  if (children().IsEmpty()) {
    // Uploads of deleted files are followed by their deletes. What outlasts the request's grace
    // stays pending, and the listing passes over it.
    listing().AwaitUploads(std::chrono::milliseconds(UploadGraceMs()));
    PathOpChain::Instance().WaitUnder(GetMountPoint(), BuildServerId(), UploadGraceMs());
  }
  const auto list = [this] { return FetchList(true); };
  const std::shared_ptr<IProtocol_V2> connector = GetProtocol();
  const AERROR listed = connector ? LookBeforeChange(*connector, list) : list();
  if (listed != AERROR::SUCCESS && !IsItemElsewhere()) return listed;
  std::lock_guard lock(GetChildLock());
  const bool empty = children().IsEmpty() && !listing().HasNamelessItems();
  return empty ? AERROR::SUCCESS : AERROR::DIR_NOT_EMPTY;
}

AERROR File::AskIfEmpty() {
  const std::shared_ptr<IProtocol_V2> connector = GetProtocol();
  if (!connector) return AERROR::FAILED;
  std::optional<ForegroundListing> foreground;
  if (server().lists_in_background) foreground.emplace(*tree_, *connector);
  return CheckFolderEmpty(*connector, BuildServerId());
}
