#include "connectors/dropbox/tests/fake_dropbox.h"

namespace fake {
namespace {

constexpr char kTeamFolderId[] = "84528";
constexpr size_t kLargestPage = 500;

// {".tag": tag, tag: {".tag": reason}}
Response Conflict(const char* tag, const std::string& reason = "") {
  Value error = Object({{".tag", tag}});
  if (!reason.empty()) error[tag] = Object({{".tag", reason}});
  return Response::Json(Object({{"error_summary", tag + ("/" + reason)}, {"error", error}}), 409);
}

Response BadInput(const std::string& text) { return {400, {}, "Error in call: " + text}; }

// Where only one kind of item can be meant.
Value Untagged(Value metadata) {
  metadata.removeMember(".tag");
  return metadata;
}

Value Deleted(const std::string& path) {
  return Object({{".tag", "deleted"},
                 {"name", SplitPath(path).second},
                 {"path_display", Lower(path)},
                 {"path_lower", Lower(path)}});
}

std::string Revision(const Item& file) { return "015f1e2a" + std::to_string(file.revision); }

Value Link(const Item& item) { return Object({{"url", "https://links.example/s/" + item.id}}); }

}  // namespace

Dropbox::Dropbox(Space space)
    : Service({"dropbox_api", "dropbox_content", "dropbox_notify"}, "root",
              Tree::Names::kAnyCapitals),
      space_(space) {
  if (space == Space::kTeam) tree().PutFolder("/Team");
  Route("POST", "/2/users/get_current_account", [this](const Request&) {
    return Response::Json(Object({{"account_id", "dbid:1"},
                                  {"name", Object({{"display_name", "Tess"}})},
                                  {"email", "tess@example.com"},
                                  {"root_info", RootInfo()}}));
  });
  Route("POST", "/2/users/get_space_usage", [this](const Request&) {
    Value allocation = Object({{".tag", "individual"}, {"allocated", std::int64_t{1} << 41}});
    if (space_ == Space::kTeam) {
      allocation[".tag"] = "team";
      allocation["used"] = std::int64_t{1} << 40;
      allocation["user_within_team_space_allocated"] = 0;
      allocation["user_within_team_space_limit_type"] = Object({{".tag", "off"}});
      allocation["user_within_team_space_used_cached"] = 1234;
    }
    return Response::Json(Object({{"used", 1234}, {"allocation", allocation}}));
  });
  OpenRoute("POST", "/2/files/list_folder/longpoll", this, &Dropbox::LongPoll);
  AddCall("files/list_folder", &Dropbox::ListFolder);
  AddCall("files/list_folder/continue", &Dropbox::Continue);
  AddCall("files/list_folder/get_latest_cursor", &Dropbox::LatestCursor);
  AddCall("files/get_metadata", &Dropbox::GetMetadata);
  AddCall("files/move_v2", &Dropbox::Move);
  AddCall("files/create_folder_v2", &Dropbox::CreateFolder);
  AddCall("files/delete_v2", &Dropbox::Delete);
  AddCall("files/download", &Dropbox::Download);
  AddCall("files/upload", &Dropbox::Upload);
  AddCall("files/upload_session/start", &Dropbox::StartSession, /*has_paths=*/false);
  AddCall("files/upload_session/append_v2", &Dropbox::Append, /*has_paths=*/false);
  AddCall("files/upload_session/finish", &Dropbox::Finish);
  AddCall("sharing/create_shared_link_with_settings", &Dropbox::CreateLink);
  AddCall("sharing/list_shared_links", &Dropbox::ListLinks);
}

void Dropbox::ChangeRoot(const std::string& name_space) {
  const auto lock = tree().Lock();
  root_ = name_space;
}

Value Dropbox::RootInfo() const {
  return Object({{".tag", space_ == Space::kTeam ? "team" : "user"},
                 {"root_namespace_id", root_},
                 {"home_namespace_id", "777"}});
}

void Dropbox::ResetCursors() {
  const auto lock = tree().Lock();
  ++cursor_age_;
}

void Dropbox::AddCall(const std::string& name, Call call, bool has_paths) {
  const bool download = name == "files/download", upload = name.starts_with("files/upload");
  const std::string type = download ? "" : upload ? "application/octet-stream" : "application/json";
  Route(download ? "" : "POST", "/2/" + name, [=, this](const Request& request) {
    if (!download && request.Header("Content-Type") != type) return BadInput("Content-Type");
    // A path in the user's own folder means nothing in the team's space, and the reverse.
    const std::string root = request.Header("Dropbox-API-Path-Root");
    if (has_paths && root.empty() != (space_ == Space::kPersonal))
      return Conflict("path", "not_found");
    if (!root.empty() && Parse(root)["root"] != root_) {
      const Value error = Object({{".tag", "invalid_root"}, {"invalid_root", RootInfo()}});
      return Response::Json(Object({{"error_summary", "invalid_root/..."}, {"error", error}}), 422);
    }
    const std::string header = request.Header("Dropbox-API-Arg");
    return (this->*call)(request, Parse(download || upload ? header : request.body));
  });
}

Item Dropbox::Need(const Value& path, const char* error) const {
  if (path == "") throw BadInput("path: The root folder is unsupported.");
  if (!path.asString().starts_with('/')) throw BadInput("path: did not match pattern");
  const std::optional<Item> item = tree().Find(path.asString());
  if (!item) throw Conflict(error, "not_found");
  return *item;
}

std::string Dropbox::CheckFree(const Value& path, const char* error) const {
  const std::string text = path.asString(), name = SplitPath(text).second;
  if (!text.starts_with('/') || name.empty() || name.ends_with(' ') ||
      name.find('\\') != name.npos) {
    throw Conflict(error, "malformed_path");
  }
  const bool temporary = name.starts_with('~') && name.ends_with(".tmp");
  if (name.starts_with("~$") || name.starts_with(".~") || temporary) {
    throw Conflict(error, "disallowed_name");
  }
  if (tree().Find(text)) throw Conflict(error, "conflict");
  return text;
}

std::string Dropbox::SharedFolderAround(const Item& item) const {
  for (auto folder = tree().Get(item.parent); folder; folder = tree().Get(folder->parent)) {
    if (folder->extra.contains("shared")) return folder->extra.at("shared");
  }
  return kTeamFolderId;
}

Value Dropbox::Describe(const Item& item, const std::string& path) const {
  Value json = Deleted(path);
  // The spelling of the folders on the way is not promised, and often wrong.
  json["path_display"] = Lower(SplitPath(path).first) + "/" + SplitPath(path).second;
  json[".tag"] = item.folder ? "folder" : "file";
  json["id"] = "id:" + item.id;
  if (item.extra.contains("read_only")) json["sharing_info"] = Object({{"read_only", true}});
  if (!item.folder) {
    json["size"] = item.size();
    json["rev"] = Revision(item);
    json["server_modified"] = IsoTime(item.modified);
    const auto given = item.extra.find("client_modified");
    json["client_modified"] = given != item.extra.end() ? given->second : IsoTime(item.modified);
  }
  if (space_ == Space::kTeam && path == "/Team") json["shared_folder_id"] = kTeamFolderId;
  if (space_ == Space::kTeam && path.starts_with("/Team/")) {
    json["parent_shared_folder_id"] = SharedFolderAround(item);
    if (item.extra.contains("shared")) json["shared_folder_id"] = item.extra.at("shared");
  }
  return json;
}

Value Dropbox::ListPage(const std::string& folder, const std::string& marker) const {
  const Page page = PageOf(tree().Children(folder), marker, kLargestPage);
  Value entries = Array();
  for (const Item& item : page.entries) entries.append(Describe(item));
  return Object({{"entries", entries},
                 {"cursor", ToText(Object({{"folder", folder}, {"marker", page.next}}))},
                 {"has_more", !page.next.empty()}});
}

Value Dropbox::ChangePage(std::int64_t position) const {
  Value entries = Array();
  for (const Change& change : tree().ChangesAfter(position, PageSize(kLargestPage))) {
    position = change.position;
    if (change.kind == Change::Kind::kMoved) entries.append(Deleted(change.old_path));
    entries.append(change.kind == Change::Kind::kRemoved ? Deleted(change.path)
                                                         : Describe(change.item, change.path));
    if (change.kind != Change::Kind::kMoved || !tree().Get(change.item.id)) continue;
    for (const Item& inside : tree().Below(change.item.id)) entries.append(Describe(inside));
  }
  return Object({{"entries", entries},
                 {"cursor", ChangeCursor(position)},
                 {"has_more", position < tree().Position()}});
}

std::string Dropbox::ChangeCursor(std::int64_t position) const {
  return ToText(Object({{"position", position}, {"age", cursor_age_}}));
}

std::int64_t Dropbox::PositionOf(const Value& cursor) const {
  if (cursor["age"] != cursor_age_) throw Conflict("reset");
  return cursor["position"].asInt64();
}

Response Dropbox::ListFolder(const Request&, const Value& arguments) {
  const std::string id = arguments["path"] == "" ? tree().root_id() : Need(arguments["path"]).id;
  if (!tree().Get(id)->folder) return Conflict("path", "not_folder");
  return Response::Json(ListPage(id, ""));
}

Response Dropbox::Continue(const Request&, const Value& arguments) {
  const Value cursor = Parse(arguments["cursor"].asString());
  return Response::Json(cursor.isMember("folder")
                            ? ListPage(cursor["folder"].asString(), cursor["marker"].asString())
                            : ChangePage(PositionOf(cursor)));
}

Response Dropbox::LatestCursor(const Request&, const Value&) {
  return Response::Json(Object({{"cursor", ChangeCursor(tree().Position())}}));
}

Response Dropbox::LongPoll(const Request& request) {
  if (!request.Header("Authorization").empty()) return BadInput("takes no Authorization");
  const bool changes =
      PositionOf(Parse(request.BodyJson()["cursor"].asString())) < tree().Position();
  return changes || request.waited_enough ? Response::Json(Object({{"changes", changes}}))
                                          : Response::Pending();
}

Response Dropbox::GetMetadata(const Request&, const Value& arguments) {
  return Response::Json(Describe(Need(arguments["path"])));
}

Response Dropbox::Move(const Request&, const Value& arguments) {
  const std::string from = tree().PathOf(Need(arguments["from_path"], "from_lookup").id);
  const std::string to = arguments["to_path"].asString();
  if ((to + "/").starts_with(from + "/")) return Conflict("duplicated_or_nested_paths");
  // Renames that only change capitals succeed without an effect.
  const Item moved =
      Lower(to) == Lower(from) ? *tree().Find(from) : tree().MovePath(from, CheckFree(to, "to"));
  return Response::Json(Object({{"metadata", Describe(moved)}}));
}

Response Dropbox::CreateFolder(const Request&, const Value& arguments) {
  const Item folder = tree().PutFolder(CheckFree(arguments["path"], "path"));
  return Response::Json(Object({{"metadata", Untagged(Describe(folder))}}));
}

Response Dropbox::Delete(const Request&, const Value& arguments) {
  const Item item = Need(arguments["path"], "path_lookup");
  if (item.extra.contains("read_only")) return Conflict("path_write", "no_write_permission");
  const Value metadata = Describe(item);
  tree().Remove(item.id);
  return Response::Json(Object({{"metadata", metadata}}));
}

Response Dropbox::Download(const Request& request, const Value& arguments) {
  const std::string path = arguments["path"].asString();
  const Item file = path.starts_with("id:") ? tree().Get(path.substr(3)).value() : Need(path);
  if (file.folder) return Conflict("path", "not_file");
  return Response::Content(request, file.content())
      .With("Dropbox-API-Result", ToText(Untagged(Describe(file))));
}

Response Dropbox::Store(const Value& commit, std::string content) {
  const std::string path = commit["path"].asString();
  const std::string modified = commit["client_modified"].asString();
  if (!modified.empty() && modified != IsoTime(ParseIsoTime(modified))) return BadInput("time");
  const Value mode =
      commit["mode"].isObject() ? commit["mode"] : Object({{".tag", commit["mode"]}});
  const std::optional<Item> old = tree().Find(path);
  const bool replaces = old && !old->folder &&
                        (mode[".tag"] == "overwrite" || mode["update"] == Revision(*old) ||
                         old->content() == content);
  Item file = tree().Put(replaces ? path : CheckFree(path, "path"), std::move(content));
  if (!modified.empty()) {
    file = tree().Edit(file.id, [&](Item& item) { item.extra["client_modified"] = modified; });
  }
  return Response::Json(Untagged(Describe(file)));
}

Response Dropbox::Upload(const Request& request, const Value& arguments) {
  return Store(arguments, request.body);
}

// Throws the error itself, which is that of "append"; "finish" wraps it.
std::string& Dropbox::Session(const Value& cursor) {
  const auto session = sessions_.find(cursor["session_id"].asString());
  if (session == sessions_.end()) throw Object({{".tag", "not_found"}});
  const size_t arrived = session->second.size();
  if (arrived != cursor["offset"].asUInt64()) {
    throw Object({{".tag", "incorrect_offset"}, {"correct_offset", arrived}});
  }
  return session->second;
}

Response Dropbox::StartSession(const Request& request, const Value&) {
  const std::string id = "session-" + tree().NewId();
  sessions_[id] = request.body;
  return Response::Json(Object({{"session_id", id}}));
}

Response Dropbox::Append(const Request& request, const Value& arguments) try {
  Session(arguments["cursor"]) += request.body;
  return Response::Json(Value());
} catch (const Value& error) {
  return Response::Json(Object({{"error", error}}), 409);
}

Response Dropbox::Finish(const Request& request, const Value& arguments) try {
  // A refusal leaves the session open.
  const Response stored = Store(arguments["commit"], Session(arguments["cursor"]) + request.body);
  sessions_.erase(arguments["cursor"]["session_id"].asString());
  return stored;
} catch (const Value& error) {
  const Value failure = Object({{".tag", "lookup_failed"}, {"lookup_failed", error}});
  return Response::Json(Object({{"error", failure}}), 409);
}

Response Dropbox::CreateLink(const Request&, const Value& arguments) {
  const Item item = Need(arguments["path"]);
  return linked_.insert(item.id).second ? Response::Json(Link(item))
                                        : Conflict("shared_link_already_exists");
}

Response Dropbox::ListLinks(const Request&, const Value& arguments) {
  const Item item = Need(arguments["path"]);
  std::vector<Item> shown = {item};
  if (arguments["direct_only"] != true) shown.insert(shown.begin(), *tree().Get(item.parent));
  Value links = Array();
  for (const Item& each : shown) {
    if (linked_.contains(each.id)) links.append(Link(each));
  }
  return Response::Json(Object({{"links", links}, {"has_more", false}}));
}

}  // namespace fake
