#include "connectors/microsoft365/tests/fake_drives.h"

#include <algorithm>
#include <cstdio>
#include <set>

namespace fake {
namespace {

constexpr size_t kDefaultPageSize = 200;
constexpr size_t kPieceUnit = 320 * 1024;
constexpr char kRootId[] = "01ROOT";
constexpr char kPermission[] = "tempauth=anyones-way-in";
// As Graph and the API before it call the option.
constexpr const char* kConflictOptions[] = {"@microsoft.graph.conflictBehavior",
                                            "@name.conflictBehavior"};

// Takes the text up to `separator`, or all of it, and the separator off the front of `text`.
std::string TakeUntil(std::string& text, char separator) {
  const std::string head = text.substr(0, text.find(separator));
  text.erase(0, head.size() + 1);
  return head;
}

// A library writes its columns into each Office document that it gets.
std::string Promoted(std::string document) {
  constexpr std::string_view kProperties = "[library's columns]";
  if (document.ends_with(kProperties)) return document;
  return document.append(kProperties);
}

}  // namespace

Drives::Drives(std::string drive_type)
    : Service({"graph", "onedrive_old", "discovery"}, kRootId, Tree::Names::kAnyCapitals),
      drive_type_(std::move(drive_type)) {
  OpenRoute("GET", "/download/{}/{}", [this](const Request& request) {
    return Response::Content(request, Need(request.args[0], request.args[1]).content());
  });
  OpenRoute("PUT", "/upload/{}", this, &Drives::TakePiece);
  OpenRoute("GET", "/upload/{}", [this](const Request& request) {
    const auto session = sessions_.find(request.args[0]);
    if (session == sessions_.end()) return Error(404, "itemNotFound");
    const std::string next = std::to_string(session->second.received.size()) + "-";
    return Response::Json(Object({{"nextExpectedRanges", Array({next})}}));
  });
  OpenRoute("DELETE", "/upload/{}", [this](const Request& request) {
    return sessions_.erase(request.args[0]) ? Response{204} : Error(404, "itemNotFound");
  });
}

Tree& Drives::drive(const std::string& id) {
  if (id == kMain) return tree();
  const auto lock = tree().Lock();
  std::unique_ptr<Tree>& other = other_drives_[id];
  if (!other) other = std::make_unique<Tree>(kRootId + id, Tree::Names::kAnyCapitals);
  return *other;
}

void Drives::AddToMyFiles(const std::string& drive_id, const std::string& path) {
  const auto lock = tree().Lock();
  const std::string id = drive(drive_id).IdOf(path);
  const Item entry = tree().AddFolder(tree().root_id(), SplitPath(path).second);
  tree().Edit(entry.id, [&](Item& item) { item.extra = {{"drive", drive_id}, {"item", id}}; });
}

void Drives::TellWrongSize(const std::string& path, int size) {
  tree().Edit(tree().IdOf(path), [&](Item& item) { item.extra["size"] = std::to_string(size); });
}

void Drives::ExpireDeltaLinks() {
  const auto lock = tree().Lock();
  ++delta_epoch_;
}

void Drives::TolerateTokenOnPieces() {
  const auto lock = tree().Lock();
  token_on_pieces_ = true;
}

void Drives::RouteDrive(const std::string& pattern,
                        std::function<std::string(const Request&)> which) {
  Route("GET", pattern, [this, which](const Request& request) {
    return Response::Json(DescribeDrive(which(request)));
  });
  Route("", pattern + "/{*}", [this, which](const Request& request) {
    return Serve(which(request), request.args.back(), request);
  });
}

Response Drives::Error(int status, const char* code) {
  return Response::Json(Object({{"error", Object({{"code", code}, {"message", code}})}}), status);
}

Value Drives::DescribeDrive(const std::string& id) const {
  const std::int64_t total = std::int64_t{1} << 40;
  return Object(
      {{"id", id},
       {"driveType", drive_type_},
       {"owner", Object({{"user", Object({{"displayName", "Tess"}})}})},
       {"quota", Object({{"total", total}, {"used", 1000}, {"remaining", total - 1234}})}});
}

Value Drives::Describe(const std::string& drive_id, const Item& item) {
  const bool root = item.parent.empty();
  Value json = Object({{"id", item.id},
                       {"name", root ? "root" : item.name},
                       {"size", item.folder ? std::int64_t{4096} : item.size()},
                       {"createdDateTime", IsoTime(item.created)},
                       {"lastModifiedDateTime", IsoTime(item.modified)}});
  json["parentReference"] = Object({{"driveId", drive_id}, {"driveType", drive_type_}});
  if (root) json["root"] = Object();
  if (!root) json["parentReference"]["id"] = item.parent;
  if (item.extra.contains("item")) {
    const std::string& owner = item.extra.at("drive");
    json["remoteItem"] = Describe(owner, Need(owner, item.extra.at("item")));
    json.removeMember("size");
  } else if (item.folder) {
    json["folder"] =
        Object({{"childCount", Json::UInt64{drive(drive_id).Children(item.id).size()}}});
  } else {
    if (item.extra.contains("size")) json["size"] = std::stoi(item.extra.at("size"));
    json["file"] = Object({{"mimeType", "application/octet-stream"}});
    json["cTag"] = "\"c:{" + item.id + "}," + std::to_string(item.revision) + "\"";
    json["@microsoft.graph.downloadUrl"] = url() + "/anyones-way-in/" + item.id;
  }
  return json;
}

Response Drives::PageOfValues(const Request& request, const std::vector<Value>& all) const {
  const Page page =
      PageOf(all, request.Query("$skiptoken"), request.Number("$top", kDefaultPageSize));
  Value json = Object({{"value", Array()}});
  for (const Value& entry : page.entries) json["value"].append(entry);
  if (!page.next.empty()) {
    json["@odata.nextLink"] = request.origin + request.path + "?$skiptoken=" + Encode(page.next);
  }
  return Response::Json(json);
}

// `path` is "root" or "items/ID", then perhaps ":/a/path:", then perhaps "/action".
Response Drives::Serve(const std::string& drive_id, std::string path, const Request& request) {
  if (drive_id != kMain && !other_drives_.contains(drive_id)) return Error(404, "itemNotFound");
  if (path.starts_with("items/")) TakeUntil(path, '/');
  const bool by_path = path.find(':') != std::string::npos;
  const std::string start = TakeUntil(path, by_path ? ':' : '/');
  const Address at = Resolve(drive_id, start, by_path ? TakeUntil(path, ':') : "");
  const std::string action = request.method + " " + path.substr(path.starts_with('/'));

  if (action == "PUT content") {
    const bool refused =
        at.name.empty() && std::ranges::any_of(kConflictOptions, [&](auto* option) {
          return request.Query(option) == "fail";
        });
    return refused ? Error(409, "nameAlreadyExists") : Store(at, request.body);
  }
  if (action == "POST createUploadSession" || action == "POST upload.createSession") {
    if (!by_path && drive_type_ == "personal") return Error(400, "invalidRequest");
    return OpenSession(at, request);
  }
  if (!at.name.empty()) return Error(404, "itemNotFound");
  if (action == "GET ") return Response::Json(Describe(drive_id, at.item));
  if (action == "PATCH ") return Update(at, request);
  // Such an entry has only a name and a place.
  const bool is_entry = at.item.extra.contains("item");
  if (is_entry && action != "DELETE ") return Error(400, "invalidRequest");
  if (action == "GET children") return Children(at, request);
  if (action == "GET delta") return Delta(drive_id, request);
  if (action == "POST children") return CreateFolder(at, request);
  if (action == "GET content") {
    return Response::Redirect(request.origin + "/download/" + drive_id + "/" + at.item.id + "?" +
                              kPermission);
  }
  if (action == "POST createLink") {
    const std::string link = "https://share.example/" + request.BodyJson()["scope"].asString() +
                             "/" + request.BodyJson()["type"].asString() + "/" + at.item.id;
    return Response::Json(Object({{"link", Object({{"webUrl", link}})}}), 201);
  }
  if (action != "DELETE ") return Error(400, "invalidRequest");
  if (at.item.parent.empty()) return Error(403, "accessDenied");
  drive(drive_id).Remove(at.item.id);
  return {204};
}

Drives::Address Drives::Resolve(const std::string& drive_id, const std::string& start,
                                const std::string& below) {
  Tree& files = drive(drive_id);
  const Item first = Need(drive_id, start == "root" ? files.root_id() : start);
  const std::string path = files.PathOf(first.id) + below;
  if (const std::optional<Item> found = files.Find(path)) return {drive_id, *found};
  const auto [folder, name] = SplitPath(path);
  const std::optional<Item> parent = files.Find(folder);
  if (!parent) throw Error(404, "itemNotFound");
  return {drive_id, *parent, name};
}

Item Drives::Need(const std::string& drive_id, const std::string& id) {
  const std::optional<Item> item = drive(drive_id).Get(id);
  if (!item) throw Error(404, "itemNotFound");
  return *item;
}

void Drives::CheckFree(const Address& place, const std::string& own_id) {
  if (!place.item.folder || place.name.empty() || place.name.starts_with(' ') ||
      place.name.ends_with(' ') || place.name.ends_with('.') ||
      place.name.find_first_of("\"*:<>?/\\|") != std::string::npos) {
    throw Error(400, "invalidRequest");
  }
  const std::optional<Item> holder = drive(place.drive).Child(place.item.id, place.name);
  if (holder && holder->id != own_id) throw Error(409, "nameAlreadyExists");
}

Response Drives::Children(const Address& folder, const Request& request) {
  std::vector<Value> all;
  for (const Item& child : drive(folder.drive).Children(folder.item.id)) {
    all.push_back(Describe(folder.drive, child));
  }
  return PageOfValues(request, all);
}

Response Drives::CreateFolder(const Address& parent, const Request& request) {
  const Value body = request.BodyJson();
  if (!body["folder"].isObject()) return Error(400, "invalidRequest");
  std::string name = body["name"].asString();
  // Nobody promises that it is refused unasked.
  const bool refuses =
      std::ranges::any_of(kConflictOptions, [&](auto* option) { return body[option] == "fail"; });
  while (!refuses && drive(parent.drive).Child(parent.item.id, name)) name += " 1";
  CheckFree({parent.drive, parent.item, name});
  return Response::Json(Describe(parent.drive, drive(parent.drive).AddFolder(parent.item.id, name)),
                        201);
}

Response Drives::Update(const Address& at, const Request& request) {
  Tree& files = drive(at.drive);
  const Value body = request.BodyJson();
  const Value& reference = body["parentReference"];
  std::string parent = reference.get("id", at.item.parent).asString();
  if (parent == "root") return Error(400, "invalidRequest");
  // The service passes over a folder that isn't in the drive, and does the rest.
  const bool is_known =
      reference.get("driveId", at.drive).asString() == at.drive && files.Get(parent);
  if (!is_known) parent = at.item.parent;
  const Address to = {at.drive, Need(at.drive, parent), body.get("name", at.item.name).asString()};

  Item item = at.item;
  if (parent != item.parent || to.name != item.name) {
    CheckFree(to, item.id);
    if (files.IsWithin(parent, item.id)) return Error(400, "invalidRequest");
    item = files.Move(item.id, parent, to.name);
  }
  return Response::Json(Describe(at.drive, item));
}

Response Drives::Store(const Address& target, std::string content) {
  Tree& files = drive(target.drive);
  const std::string name = target.name.empty() ? target.item.name : target.name;
  if (drive_type_ == "documentLibrary" && name.ends_with(".docx"))
    content = Promoted(std::move(content));
  if (target.name.empty()) {
    if (target.item.folder) return Error(409, "nameAlreadyExists");
    return Response::Json(Describe(target.drive, files.Write(target.item.id, std::move(content))));
  }
  CheckFree(target);
  const Item file = files.AddFile(target.item.id, target.name, std::move(content));
  return Response::Json(Describe(target.drive, file), 201);
}

// Only a personal account takes another session for a file while one is open.
Response Drives::OpenSession(const Address& target, const Request& request) {
  const bool busy = std::ranges::any_of(sessions_, [&](const auto& entry) {
    const Address& other = entry.second.target;
    return other.drive == target.drive && other.item.id == target.item.id &&
           Lower(other.name) == Lower(target.name);
  });
  const Value item = request.BodyJson()["item"];
  const bool refused =
      target.name.empty() &&
      std::ranges::any_of(kConflictOptions, [&](auto* option) { return item[option] == "fail"; });
  if (refused || (busy && drive_type_ != "personal")) return Error(409, "nameAlreadyExists");
  const std::string id = tree().NewId();
  sessions_.emplace(id, Session{target});
  return Response::Json(Object({{"uploadUrl", request.origin + "/upload/" + id + "?" + kPermission},
                                {"expirationDateTime", IsoTime(std::time(nullptr) + 3600)}}));
}

Response Drives::TakePiece(const Request& request) {
  if (!token_on_pieces_ && !request.Header("Authorization").empty()) {
    return Error(401, "unauthenticated");
  }
  const auto found = sessions_.find(request.args[0]);
  if (found == sessions_.end()) return Error(404, "itemNotFound");
  std::string& received = found->second.received;
  size_t first = 0, last = 0, total = 0;
  const int numbers = std::sscanf(request.Header("Content-Range").c_str(), "bytes %zu-%zu/%zu",
                                  &first, &last, &total);
  if (numbers != 3 || last - first + 1 != request.body.size() || last >= total ||
      (last + 1 < total && request.body.size() % kPieceUnit != 0)) {
    return Error(400, "invalidRequest");
  }
  if (first != received.size()) return Error(416, "invalidRange");
  received += request.body;
  if (received.size() < total) {
    return Response::Json(
        Object({{"nextExpectedRanges", Array({std::to_string(received.size()) + "-"})}}), 202);
  }
  const Address& target = found->second.target;
  if (!target.name.empty() && drive(target.drive).Child(target.item.id, target.name)) {
    return Error(409, "upload_name_conflict");
  }
  Session session = std::move(sessions_.extract(found).mapped());
  return Store(session.target, std::move(session.received));
}

// A token is "EPOCH.POSITION". Each item comes once a page, as it is now, and the root with them.
Response Drives::Delta(const std::string& drive_id, const Request& request) {
  Tree& files = drive(drive_id);
  std::string token = request.Query("token");
  std::int64_t position = files.Position();
  if (token != "latest") {
    if (std::stoi(TakeUntil(token, '.')) != delta_epoch_) return Error(410, "resyncRequired");
    position = std::stoll(token);
  }
  Value json = Object({{"value", Array()}});
  std::set<std::string> told;
  for (const Change& change : files.ChangesAfter(position, PageSize(kDefaultPageSize))) {
    if (told.empty()) json["value"].append(Describe(drive_id, *files.Find("")));
    if (told.insert(change.item.id).second) {
      json["value"].append(DescribeChange(drive_id, change.item));
    }
    position = change.position;
  }
  json[position < files.Position() ? "@odata.nextLink" : "@odata.deltaLink"] =
      request.origin + request.path + "?token=" + std::to_string(delta_epoch_) + "." +
      std::to_string(position);
  return Response::Json(json);
}

Value Drives::DescribeChange(const std::string& drive_id, const Item& item) {
  if (const std::optional<Item> now = drive(drive_id).Get(item.id)) return Describe(drive_id, *now);
  Value json = Object({{"id", item.id},
                       {"deleted", Object({{"state", "deleted"}})},
                       {item.folder ? "folder" : "file", Object()}});
  json["parentReference"] =
      Object({{"driveId", drive_id}, {"driveType", drive_type_}, {"id", item.parent}});
  if (drive_type_ == "personal") json["name"] = item.name;
  return json;
}

}  // namespace fake
