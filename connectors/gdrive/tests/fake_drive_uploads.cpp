// New items and upload sessions.
#include "connectors/gdrive/tests/fake_drive.h"

namespace fake {

Response Drive::GenerateIds(const Request& request) {
  Value ids = Array();
  while (ids.size() < request.Number("count", 10)) {
    ids.append(*generated_ids_.insert("g" + tree().NewId()).first);
  }
  return Response::Json(Object({{"ids", ids}}));
}

void Drive::CheckNewId(const Value& metadata) const {
  if (!metadata.isMember("id")) return;
  const std::string id = metadata["id"].asString();
  if (!generated_ids_.contains(id)) throw Error(400, "fileIdNotUsable");
  if (used_ids_.contains(id)) throw Error(409, "fileIdInUse");
}

Item Drive::Create(const Value& metadata, std::string content) {
  CheckNewId(metadata);
  std::string parent = metadata["parents"].get(0U, "root").asString();
  if (parent == "root") parent = kRootId;
  if (!tree().Get(parent)) throw Error(404, "notFound");
  const std::string name = metadata["name"].asString(), id = metadata["id"].asString();
  const Item item = metadata["mimeType"] == "application/vnd.google-apps.folder"
                        ? tree().AddFolder(parent, name, id)
                        : tree().AddFile(parent, name, std::move(content), id);
  used_ids_.insert(item.id);
  return Apply(item.id, metadata);
}

Response Drive::OpenSession(const Request& request) {
  if (request.Query("uploadType") != "resumable") return Error(400, "badRequest");
  if (!request.BodyJson().isObject()) return Error(400, "parseError");
  Session session = {
      .file_id = "", .metadata = request.BodyJson(), .fields = request.Query("fields")};
  if (request.args.empty()) {
    CheckNewId(session.metadata);
    NeedOwn(request, std::as_const(session.metadata)["parents"].get(0U, "root").asString());
  } else {
    session.file_id = NeedOwn(request, request.args[0]).id;
  }
  const std::string id = "open-sesame-" + tree().NewId();
  sessions_[id] = std::move(session);
  // Over HTTP/2 all header names are in lower case.
  return {200,
          {{"location", request.origin + "/upload/session?uploadType=resumable&upload_id=" + id},
           {"x-guploader-uploadid", id}}};
}

// The whole content, or with "Content-Range" a piece. A finished session only repeats its answer.
Response Drive::Receive(const Request& request) {
  const auto found = sessions_.find(request.Query("upload_id"));
  if (found == sessions_.end()) return Error(404, "notFound");
  Session& session = found->second;
  if (!session.done) {
    const std::string range = request.Header("Content-Range");
    session.received += request.body;
    const std::string count = std::to_string(session.received.size());
    if (!range.empty() && !range.ends_with("/" + count)) {
      return {308, {{"Range", "bytes=0-" + std::to_string(session.received.size() - 1)}}};
    }
    std::string content = std::exchange(session.received, {});
    if (session.file_id.empty()) {
      session.file_id = Create(session.metadata, std::move(content)).id;
    } else if (tree().Get(session.file_id)) {
      tree().Edit(session.file_id, [](Item& item) { item.extra.erase("mimeType"); });
      Apply(tree().Write(session.file_id, std::move(content)).id, session.metadata);
    }
    session.done = true;
  }
  const std::optional<Item> file = tree().Get(session.file_id);
  return file ? Answer(session.fields, *file) : Error(404, "notFound");
}

}  // namespace fake
