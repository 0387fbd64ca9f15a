#include "connectors/gdrive/tests/fake_drive.h"

#include <regex>

#include "common/crypto.h"

namespace fake {
namespace {

constexpr char kOwnTypes[] = "application/vnd.google-apps.";

std::string Extra(const Item& item, const char* key) {
  return item.extra.contains(key) ? item.extra.at(key) : "";
}

std::string TypeOf(const Item& item) {
  if (item.folder) return std::string(kOwnTypes) + "folder";
  return item.extra.contains("mimeType") ? Extra(item, "mimeType") : "application/octet-stream";
}

// Keeps the members that "fields" names, wherever in it they stand.
Value Select(const Value& json, std::string fields) {
  if (fields.empty()) fields = "nextPageToken,files,kind,id,name,mimeType";
  for (char& letter : fields) letter = std::isalnum(letter) ? letter : ',';
  Value selected = json.isArray() ? Array() : Object();
  for (auto member = json.begin(); member != json.end(); ++member) {
    const std::string name = member.name();
    if (json.isArray()) {
      selected.append(Select(*member, fields));
    } else if (("," + fields + ",").find("," + name + ",") != std::string::npos) {
      const bool nested = name == "files" || name == "changes" || name == "file";
      selected[name] = nested ? Select(*member, fields) : *member;
    }
  }
  return selected;
}

// The first group of every match.
std::set<std::string> Terms(const std::string& query, const char* pattern) {
  const std::regex expression(pattern);
  std::set<std::string> terms;
  for (std::sregex_iterator match(query.begin(), query.end(), expression), end; match != end;
       ++match) {
    terms.insert((*match)[1]);
  }
  return terms;
}

}  // namespace

Drive::Drive() : Service({"google"}, kRootId) {
  Route("GET", "/drive/v3/about", [](const Request& request) {
    if (request.Query("fields").empty()) return Error(400, "required");
    return Response::Json(
        Object({{"user", Object({{"displayName", "Tess"}, {"emailAddress", "tess@example.com"}})},
                {"storageQuota", Object({{"usage", "0"}})}}));
  });
  Route("GET", "/drive/v3/teamdrives", this, &Drive::ListTeamDrives);
  Route("GET", "/drive/v3/files", this, &Drive::List);
  Route("POST", "/drive/v3/files", [this](const Request& request) {
    NeedOwn(request, request.BodyJson()["parents"].get(0U, "root").asString());
    return Answer(request.Query("fields"), Create(request.BodyJson(), ""));
  });
  Route("GET", "/drive/v3/files/generateIds", this, &Drive::GenerateIds);
  Route("GET", "/drive/v3/files/{}", this, &Drive::Get);
  Route("PATCH", "/drive/v3/files/{}", this, &Drive::Update);
  Route("DELETE", "/drive/v3/files/{}", [this](const Request& request) {
    const Item item = Need(request, request.args[0]);
    if (!MayDelete(item)) return Error(403, "insufficientFilePermissions");
    tree().Remove(item.id);
    return Response{204};
  });
  Route("POST", "/upload/drive/v3/files", this, &Drive::OpenSession);
  Route("PATCH", "/upload/drive/v3/files/{}", this, &Drive::OpenSession);
  OpenRoute("", "/upload/session", this, &Drive::Receive);
  Route("GET", "/drive/v3/changes/startPageToken", [this](const Request& request) {
    if (const std::string feed = request.Query("driveId"); !feed.empty()) Need(request, feed);
    return Response::Json(Object({{"startPageToken", std::to_string(tree().Position())}}));
  });
  Route("GET", "/drive/v3/changes", this, &Drive::Changes);
  Route("POST", "/drive/v3/changes/watch", this, &Drive::Watch);
  Route("POST", "/drive/v3/channels/stop", [this](const Request& request) {
    const Value channel = request.BodyJson();
    const bool known = channel["resourceId"] == "feed" && watches_.erase(channel["id"].asString());
    return known ? Response{204} : Error(404, "notFound");
  });
}

Item Drive::Set(const std::string& path, const std::string& key, const std::string& value) {
  return tree().Edit(tree().IdOf(path), [&](Item& item) { item.extra[key] = value; });
}

Fields Drive::Watches() const {
  const auto lock = tree().Lock();
  return watches_;
}

void Drive::SetWatchLifetime(std::chrono::seconds lifetime) {
  const auto lock = tree().Lock();
  watch_lifetime_ = lifetime;
}

Response Drive::Error(int status, const char* reason) {
  const Value errors = Array({Object({{"reason", reason}, {"message", reason}})});
  return Response::Json(
      Object({{"error", Object({{"code", status}, {"message", reason}, {"errors", errors}})}}),
      status);
}

Item Drive::Need(const Request& request, const std::string& id) const {
  const std::optional<Item> item = tree().Get(id == "root" ? kRootId : id);
  if (!item) throw Error(404, "notFound");
  const bool own = SharedDriveOf(*item).empty();
  if (!own && request.Query("supportsAllDrives") != "true") throw Error(404, "notFound");
  return *item;
}

Item Drive::NeedOwn(const Request& request, const std::string& id) const {
  const Item item = Need(request, id);
  if (item.extra.contains("colleagues")) throw Error(403, "insufficientFilePermissions");
  return item;
}

// The id of the shared drive that the item is or lies in; empty for the user's own items.
std::string Drive::SharedDriveOf(const Item& item) const {
  if (Extra(item, "outside") == "drive") return item.id;
  const std::optional<Item> parent = tree().Get(item.parent);
  return parent ? SharedDriveOf(*parent) : "";
}

bool Drive::MayDelete(const Item& item) const {
  const std::optional<Item> drive = tree().Get(SharedDriveOf(item));
  return !item.extra.contains("colleagues") && !item.extra.contains("owner") &&
         (!drive || !drive->extra.contains("not_manager"));
}

bool Drive::IsTrashed(const Item& item) const {
  const std::optional<Item> parent = tree().Get(item.parent);
  return item.extra.contains("trashed") || (parent && IsTrashed(*parent));
}

Value Drive::Describe(const Item& item, const std::string& fields) const {
  const auto time = [](std::time_t seconds) { return IsoTime(seconds).insert(19, ".000"); };
  const bool may_edit = !item.extra.contains("colleagues");
  Value json = Object({{"kind", "drive#file"},
                       {"id", item.id},
                       {"name", item.id == kRootId ? "My Drive" : item.name},
                       {"mimeType", TypeOf(item)},
                       {"createdTime", time(item.created)},
                       {"modifiedTime", time(item.modified)},
                       {"version", std::to_string(item.revision)},
                       {"webViewLink", "https://drive.example/" + item.id + "?usp=a&b=c"},
                       {"shared", Extra(item, "outside") == "shared"},
                       {"trashed", IsTrashed(item)},
                       {"explicitlyTrashed", item.extra.contains("trashed")},
                       {"capabilities", Object({{"canDelete", MayDelete(item)},
                                                {"canAddChildren", may_edit},
                                                {"canModifyContent", may_edit}})}});
  const bool has_bytes = !TypeOf(item).starts_with(kOwnTypes);
  const bool has_size = !item.folder && !TypeOf(item).ends_with(".shortcut");
  if (has_size) json["size"] = has_bytes ? std::to_string(item.size()) : "1024";
  if (has_bytes && fields.find("md5Checksum") != fields.npos)
    json["md5Checksum"] = HexEncode(Md5(item.content()));
  if (item.id != kRootId && !item.extra.contains("outside")) json["parents"].append(item.parent);
  if (item.extra.contains("also_in")) json["parents"].append(Extra(item, "also_in"));
  if (const std::string drive = SharedDriveOf(item); !drive.empty()) json["driveId"] = drive;
  return json;
}

Response Drive::Answer(const std::string& fields, const Item& item) const {
  return Response::Json(Select(Describe(item, fields), fields));
}

Response Drive::List(const Request& request) {
  const std::string query = request.Query("q");
  const auto names = Terms(query, R"(name ?= ?'([^']*)')");
  const auto types = Terms(query, R"(mimeType ?= ?'([^']*)')");
  const auto other_types = Terms(query, R"(mimeType ?!= ?'([^']*)')");
  const bool with_trash = Terms(query, "trashed ?= ?(false)").empty();
  std::set<std::string> parents;
  for (const std::string& id : Terms(query, R"(['"]([^'"]+)['"] in parents)")) {
    parents.insert(Need(request, id).id);
  }
  std::vector<Item> found = tree().Below(kRootId);
  std::erase_if(found, [&](const Item& item) {
    const std::string outside = Extra(item, "outside");
    const bool here = query.find("sharedWithMe") != query.npos
                          ? outside == "shared"
                          : (outside.empty() && parents.contains(item.parent)) ||
                                parents.contains(Extra(item, "also_in"));
    return !here || (!with_trash && IsTrashed(item)) || other_types.contains(TypeOf(item)) ||
           (!names.empty() && !names.contains(item.name)) ||
           (!types.empty() && !types.contains(TypeOf(item)));
  });
  const Page page = PageOf(found, request.Query("pageToken"), request.Number("pageSize", 100));
  Value json = Object({{"files", Array()}});
  for (const Item& item : page.entries)
    json["files"].append(Describe(item, request.Query("fields")));
  if (!page.next.empty()) json["nextPageToken"] = page.next;
  return Response::Json(Select(json, request.Query("fields")));
}

Response Drive::ListTeamDrives(const Request& request) {
  std::vector<Item> drives = tree().Children(kRootId);
  std::erase_if(drives, [](const Item& item) { return Extra(item, "outside") != "drive"; });
  const Page page = PageOf(drives, request.Query("pageToken"), request.Number("pageSize", 10));
  Value json = Object({{"teamDrives", Array()}});
  for (const Item& drive : page.entries) {
    json["teamDrives"].append(Object({{"id", drive.id}, {"name", drive.name}}));
  }
  if (!page.next.empty()) json["nextPageToken"] = page.next;
  return Response::Json(json);
}

Response Drive::Get(const Request& request) {
  const Item item = Need(request, request.args[0]);
  if (request.Query("alt") != "media") return Answer(request.Query("fields"), item);
  return TypeOf(item).starts_with(kOwnTypes) ? Error(403, "fileNotDownloadable")
                                             : Response::Content(request, item.content());
}

Response Drive::Update(const Request& request) {
  const Item item = NeedOwn(request, request.args[0]);
  if (request.BodyJson()["trashed"].asBool() && item.extra.contains("owner")) {
    return Error(403, "insufficientFilePermissions");
  }
  const std::string left = request.Query("removeParents"), joined = request.Query("addParents");
  if (!joined.empty()) {
    const std::string target = NeedOwn(request, joined).id;
    if (left.empty() || Need(request, left).id != item.parent) return Error(403, "cannotAddParent");
    if (tree().IsWithin(target, item.id)) return Error(400, "badRequest");
    if (item.folder && SharedDriveOf(*tree().Get(target)) != SharedDriveOf(item)) {
      return Error(403, "teamDrivesFolderMoveInNotSupported");
    }
    tree().Move(item.id, target, item.name);
  } else if (!left.empty()) {
    if (left == item.parent) tree().Move(item.id, Extra(item, "also_in"), item.name);
    tree().Edit(item.id, [](Item& stored) { stored.extra.erase("also_in"); });
  }
  return Answer(request.Query("fields"), Apply(item.id, request.BodyJson()));
}

Item Drive::Apply(const std::string& id, const Value& metadata) {
  if (metadata.isMember("name"))
    tree().Move(id, tree().Get(id)->parent, metadata["name"].asString());
  return tree().Edit(id, [&](Item& item) {
    if (metadata["trashed"].asBool()) item.extra["trashed"] = "true";
    if (metadata.isMember("mimeType")) item.extra["mimeType"] = metadata["mimeType"].asString();
    if (metadata.isMember("modifiedTime")) {
      item.modified = ParseIsoTime(metadata["modifiedTime"].asString());
    }
  });
}

// What the user's own feed tells, or with "driveId" that of a shared drive. Each item comes once,
// at the place of its last change, and as it is now.
Response Drive::Changes(const Request& request) {
  if (request.Query("pageToken").empty()) return Error(400, "required");
  const std::string feed = request.Query("driveId");
  if (!feed.empty()) Need(request, feed);
  std::vector<Change> log = tree().ChangesAfter(request.Number("pageToken"));
  std::erase_if(log, [&](const Change& change) {
    const std::optional<Item> left = tree().Get(change.old_parent);
    return !IsToldIn(feed, change.item) && !(left && SharedDriveOf(*left) == feed);
  });
  std::map<std::string, std::int64_t> last;
  for (const Change& change : log) last[change.item.id] = change.position;
  Value json = Object({{"changes", Array()}});
  for (const Change& change : log) {
    if (last[change.item.id] != change.position) continue;
    if (json["changes"].size() == PageSize(request.Number("pageSize", 100))) {
      json["nextPageToken"] = std::to_string(change.position - 1);
      break;
    }
    const std::optional<Item> item = tree().Get(change.item.id);
    const bool here = item && IsToldIn(feed, *item);
    Value& entry = json["changes"].append(Object({{"removed", !here}}));
    if (Extra(change.item, "outside") == "drive") continue;
    entry["fileId"] = change.item.id;
    if (here || (item && request.Query("includeCorpusRemovals") == "true"))
      entry["file"] = Describe(*item, request.Query("fields"));
  }
  if (!json.isMember("nextPageToken"))
    json["newStartPageToken"] = std::to_string(tree().Position());
  return Response::Json(Select(json, request.Query("fields")));
}

bool Drive::IsToldIn(const std::string& feed, const Item& item) const {
  return SharedDriveOf(item) == feed || (feed.empty() && Extra(item, "outside") == "drive");
}

Response Drive::Watch(const Request& request) {
  const Value channel = request.BodyJson();
  if (request.Query("pageToken").empty() || channel["type"] != "web_hook") {
    return Error(400, "required");
  }
  if (!watches_.emplace(channel["id"].asString(), channel["address"].asString()).second) {
    return Error(400, "channelIdNotUnique");
  }
  const std::time_t end = std::time(nullptr) + watch_lifetime_.count();
  return Response::Json(Object({{"kind", "api#channel"},
                                {"id", channel["id"]},
                                {"resourceId", "feed"},
                                {"resourceUri", request.origin + "/drive/v3/changes"},
                                {"expiration", std::to_string(end * 1000)}}));
}

}  // namespace fake
