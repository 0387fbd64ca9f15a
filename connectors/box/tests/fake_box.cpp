#include "connectors/box/tests/fake_box.h"

#include <cstring>

#include "common/crypto.h"

namespace fake {
namespace {

// Box's positions are numbers that a double cannot hold.
constexpr std::int64_t kFirstPosition = 1152922976252290801;

Response Error(int status, const char* code, const Value& context = {}) {
  return Response::Json(
      Object({{"type", "error"}, {"status", status}, {"code", code}, {"context_info", context}}),
      status);
}

// Box writes all times in its own zone.
std::string BoxTime(std::time_t time) {
  std::string text = IsoTime(time - 8 * 3600);
  return text.replace(text.size() - 1, 1, "-08:00");
}

Value Brief(const Item& item) {
  const std::string type = item.extra.contains("type") ? item.extra.at("type")
                           : item.folder               ? "folder"
                                                       : "file";
  return Object({{"type", type}, {"id", item.id}, {"name", item.name}});
}

// A request that names "fields" gets nothing else, but for what identifies the item.
Value AsAskedFor(const Request& request, Value item) {
  if (request.Query("fields").empty()) return item;
  const std::string wanted = ",type,id,name," + request.Query("fields") + ",";
  for (const std::string& member : item.getMemberNames()) {
    if (wanted.find("," + member + ",") == wanted.npos) item.removeMember(member);
  }
  return item;
}

std::string DigestOf(const std::string& bytes) {
  return "sha=" + Base64Encode(HexDecode(Sha1(bytes)).value());
}

void SetTime(const Value& text, std::time_t& time) {
  if (text.isNull()) return;
  time = ParseIsoTime(text.asString());
  if (time < 0 || text.asString().find('.') != std::string::npos) throw Error(400, "bad_request");
}

const char* EventType(const Change& change) {
  switch (change.kind) {
    case Change::Kind::kCreated:
      return change.item.folder ? "ITEM_CREATE" : "ITEM_UPLOAD";
    case Change::Kind::kWritten:
      return "ITEM_UPLOAD";
    case Change::Kind::kEdited:
      return "ITEM_MODIFY";
    case Change::Kind::kMoved:
      return change.old_parent == change.item.parent ? "ITEM_RENAME" : "ITEM_MOVE";
    case Change::Kind::kRemoved:
      return "ITEM_TRASH";
  }
  return "";
}

}  // namespace

Box::Box() : Service({"box_api", "box_upload"}, "0", Tree::Names::kAnyCapitals) {
  Route("GET", "/2.0/users/me", [this](const Request&) {
    return Response::Json(Object({{"id", user_},
                                  {"name", "Tess"},
                                  {"login", "tess@example.com"},
                                  {"space_amount", 1e15},
                                  {"space_used", 1234},
                                  {"max_upload_size", 262144000}}));
  });
  Route("GET", "/2.0/events", this, &Box::Events);
  Route("OPTIONS", "/2.0/events", [](const Request& request) {
    const Value server = Object({{"type", "realtime_server"},
                                 {"url", request.origin + "/subscribe?channel=c1&stream_type=all"},
                                 {"max_retries", "10"},
                                 {"retry_timeout", 610}});
    return Response::Json(Object({{"chunk_size", 1}, {"entries", Array({server})}}));
  });
  OpenRoute("GET", "/subscribe", this, &Box::LongPoll);
  Route("GET", "/2.0/folders/{}/items", this, &Box::List);
  Route("POST", "/2.0/folders", this, &Box::CreateFolder);
  Route("GET", "/2.0/{}/{}", [this](const Request& request) {
    return Response::Json(AsAskedFor(request, Describe(Need(request.args[0], request.args[1]))));
  });
  Route("PUT", "/2.0/{}/{}", this, &Box::Update);
  Route("DELETE", "/2.0/{}/{}", this, &Box::Delete);
  Route("GET", "/2.0/files/{}/content", [this](const Request& request) {
    return Response::Redirect(request.origin + "/d/" + Need("files", request.args[0]).id);
  });
  OpenRoute("GET", "/d/{}", [this](const Request& request) {
    return Response::Content(request, Need("files", request.args[0]).content());
  });
  Route("OPTIONS", "/2.0/files/content{*}", this, &Box::CheckUpload);
  Route("POST", "/api/2.0/files/content", this, &Box::Upload);
  Route("POST", "/api/2.0/files/{}/content", this, &Box::Upload);
  Route("POST", "/api/2.0/files/upload_sessions", this, &Box::OpenSession);
  Route("POST", "/api/2.0/files/{}/upload_sessions", this, &Box::OpenSession);
  Route("PUT", "/api/2.0/files/upload_sessions/{}", this, &Box::UploadPart);
  Route("POST", "/api/2.0/files/upload_sessions/{}/commit", this, &Box::Commit);
  Route("GET", "/api/2.0/files/upload_sessions/{}/parts", [this](const Request& request) {
    const Value& parts = NeedSession(request.args[0]).parts;
    const Json::ArrayIndex first = request.Number("offset");
    return Response::Json(Object({{"entries", Array({parts.get(first, Value())})}}));
  });
}

void Box::SetUser(const std::string& id) {
  const auto lock = tree().Lock();
  user_ = id;
}

Item Box::Need(const std::string& collection, const std::string& id) const {
  const std::optional<Item> item = tree().Get(id);
  if (!item || collection != (item->folder ? "folders" : "files")) throw Error(404, "not_found");
  return *item;
}

Box::Session& Box::NeedSession(const std::string& id) {
  const auto session = sessions_.find(id);
  if (session == sessions_.end()) throw Error(404, "not_found");
  return session->second;
}

void Box::CheckFree(const std::string& parent, const std::string& name,
                    const std::string& id) const {
  if (name.empty() || name.ends_with(' ') || name.find_first_of("/\\") != name.npos)
    throw Error(400, "item_name_invalid");
  const std::optional<Item> holder = tree().Child(Need("folders", parent).id, name);
  if (!holder || holder->id == id) return;
  throw Error(409, "item_name_in_use", Object({{"conflicts", Brief(*holder)}}));
}

Item Box::NeedVersion(const Request& request, const std::string& id) const {
  const Item file = Need("files", id);
  const std::string wanted = request.Header("If-Match");
  if (!wanted.empty() && wanted != std::to_string(file.revision)) {
    throw Error(412, "precondition_failed");
  }
  return file;
}

Value Box::Describe(const Item& item) const {
  Value json = Brief(item);
  if (json["type"] == "web_link") return json;
  const bool root = item.parent.empty();
  json["size"] = item.folder ? std::int64_t{4096} : item.size();
  json["content_created_at"] = root ? Value() : BoxTime(item.created);
  json["content_modified_at"] = root ? Value() : BoxTime(item.modified);
  json["item_status"] = "active";
  json["etag"] = std::to_string(item.revision);
  json["permissions"] = Object({{"can_upload", !item.extra.contains("read_only")}});
  json["parent"] = root ? Value() : Object({{"type", "folder"}, {"id", item.parent}});
  Value& path = json["path_collection"]["entries"] = Array();
  if (const std::optional<Item> parent = tree().Get(item.parent)) {
    for (const Item& folder : tree().Ancestors(parent->id)) path.append(Brief(folder));
    path.append(Brief(*parent));
  }
  return json;
}

Value Box::DescribeEvent(const Change& change) const {
  return Object({{"type", "event"},
                 {"event_id", "event-" + std::to_string(change.position)},
                 {"event_type", EventType(change)},
                 {"recorded_at", BoxTime(change.position)},
                 {"source", Describe(change.item)}});
}

Response Box::List(const Request& request) {
  const Page page = PageOf(tree().Children(Need("folders", request.args[0]).id),
                           request.Query("marker"), request.Number("limit", 100));
  Value json = Object({{"entries", Array()}});
  for (const Item& item : page.entries) json["entries"].append(AsAskedFor(request, Describe(item)));
  if (request.Query("usemarker") == "true") {
    json["next_marker"] = page.next.empty() ? Value() : page.next;
  }
  return Response::Json(json);
}

Response Box::CreateFolder(const Request& request) {
  const Value body = request.BodyJson();
  const std::string parent = body["parent"]["id"].asString(), name = body["name"].asString();
  CheckFree(parent, name, "");
  return Response::Json(Describe(tree().AddFolder(parent, name)), 201);
}

Response Box::Update(const Request& request) {
  Item item = Need(request.args[0], request.args[1]);
  const Value body = request.BodyJson();
  const std::string parent = body["parent"].get("id", item.parent).asString();
  const std::string name = body.get("name", item.name).asString();
  if (parent != item.parent || name != item.name) {
    CheckFree(parent, name, item.id);
    if (tree().IsWithin(parent, item.id)) return Error(400, "cyclical_folder_structure");
    item = tree().Move(item.id, parent, name);
  }
  if (body.isMember("content_modified_at") || body.isMember("content_created_at")) {
    SetTime(body["content_modified_at"], item.modified);
    SetTime(body["content_created_at"], item.created);
    tree().Edit(item.id, [&](Item& stored) { stored = item; });
  }
  return Response::Json(Describe(item));
}

Response Box::Delete(const Request& request) {
  const Item item = Need(request.args[0], request.args[1]);
  if (item.extra.contains("read_only")) {
    return Error(403, "access_denied_insufficient_permissions");
  }
  if (request.Query("recursive") != "true" && !tree().Children(item.id).empty()) {
    return Error(400, "folder_not_empty");
  }
  tree().Remove(item.id);
  return {204};
}

Response Box::CheckUpload(const Request& request) {
  const Value body = request.BodyJson();
  CheckFree(body["parent"]["id"].asString(), body["name"].asString(), "");
  return Response::Json(Object());
}

Response Box::Upload(const Request& request) {
  std::vector<FormPart> parts = request.Parts();
  if (parts.size() != 2 || parts[0].name != "attributes") {
    return Error(400, "metadata_after_file_contents");
  }
  if (parts[1].content.size() > kLargestRequest) return Error(413, "request_entity_too_large");
  const Value attributes = Parse(parts[0].content);
  Item file;
  if (request.args.empty()) {
    const std::string parent = attributes["parent"]["id"].asString();
    CheckFree(parent, attributes["name"].asString(), "");
    file = tree().AddFile(parent, attributes["name"].asString(), std::move(parts[1].content));
  } else {
    file = tree().Write(NeedVersion(request, request.args[0]).id, std::move(parts[1].content));
  }
  return Response::Json(Object({{"total_count", 1}, {"entries", Array({Describe(file)})}}), 201);
}

Response Box::OpenSession(const Request& request) {
  const Value body = request.BodyJson();
  Session session = {.size = body["file_size"].asUInt64()};
  if (session.size < 20'000'000) return Error(400, "file_size_too_small");
  if (request.args.empty()) {
    session.parent = body["folder_id"].asString();
    session.name = body["file_name"].asString();
    CheckFree(session.parent, session.name, "");
  } else {
    session.id = Need("files", request.args[0]).id;
  }
  const std::string id = tree().NewId();
  const std::string url = request.origin + "/api/2.0/files/upload_sessions/" + id;
  sessions_[id] = session;
  return Response::Json(Object({{"id", id},
                                {"part_size", kPartSize},
                                {"session_endpoints", Object({{"upload_part", url},
                                                              {"list_parts", url + "/parts"},
                                                              {"commit", url + "/commit"}})}}),
                        201);
}

Response Box::UploadPart(const Request& request) {
  Session& session = NeedSession(request.args[0]);
  const size_t offset = std::stoull(request.Header("Content-Range").substr(strlen("bytes ")));
  if (offset < session.content.size()) return Error(409, "range_overlaps_existing_part");
  const size_t size = std::min(kPartSize, session.size - offset);
  if (request.Header("Content-Range") != "bytes " + std::to_string(offset) + "-" +
                                             std::to_string(offset + size - 1) + "/" +
                                             std::to_string(session.size) ||
      offset != session.content.size() || request.body.size() != size) {
    return Error(416, "invalid_range");
  }
  if (request.Header("Digest") != DigestOf(request.body)) return Error(412, "bad_digest");
  session.content += request.body;
  const Value part = Object({{"part_id", tree().NewId()},
                             {"offset", offset},
                             {"size", size},
                             {"sha1", Sha1(request.body)}});
  session.parts.append(part);
  return Response::Json(Object({{"part", part}}));
}

Response Box::Commit(const Request& request) {
  Session& session = NeedSession(request.args[0]);
  if (request.Header("Digest") != DigestOf(session.content)) return Error(412, "bad_digest");
  if (ToText(request.BodyJson()["parts"]) != ToText(session.parts) ||
      session.content.size() != session.size) {
    return Error(400, "bad_request");
  }
  if (!std::exchange(session.is_ready, true)) return Response{202}.With("Retry-After", "1");
  if (session.id.empty()) CheckFree(session.parent, session.name, "");
  const Item file = session.id.empty()
                        ? tree().AddFile(session.parent, session.name, session.content)
                        : tree().Write(NeedVersion(request, session.id).id, session.content);
  sessions_.erase(request.args[0]);
  return Response::Json(Object({{"total_count", 1}, {"entries", Array({Describe(file)})}}), 201);
}

Response Box::Events(const Request& request) {
  std::int64_t position = request.Query("stream_position") == "now"
                              ? tree().Position()
                              : request.Number("stream_position") - kFirstPosition;
  Value entries = Array();
  for (const Change& change : tree().ChangesAfter(position, request.Number("limit", 100))) {
    entries.append(DescribeEvent(change));
    position = change.position;
  }
  return Response::Json(Object({{"chunk_size", entries.size()},
                                {"next_stream_position", kFirstPosition + position},
                                {"entries", entries}}));
}

Response Box::LongPoll(const Request& request) {
  if (kFirstPosition + tree().Position() > request.Number("stream_position", INT64_MAX)) {
    return Response::Json(Object({{"message", "new_change"}}));
  }
  return request.waited_enough ? Response::Json(Object({{"message", "reconnect"}}))
                               : Response::Pending();
}

}  // namespace fake
