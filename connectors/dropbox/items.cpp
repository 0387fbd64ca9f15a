// Listing, looking up, changing and sharing items.
#include <ranges>

#include "common/aside_name.h"
#include "common/folder_content.h"
#include "common/http/host_call.h"
#include "common/log.h"
#include "connectors/common/root_record.h"
#include "connectors/dropbox/dropbox.h"
#include "platform/unicode.h"

namespace DROPBOX_BIZ {
namespace {

JsonObject ListArguments(Edition edition, const std::string& path) {
  JsonObject arguments = JsonOf({{"path", path}});
  const bool business = edition == Edition::kBusiness;
  if (business && path.empty()) return arguments;
  arguments.Insert("recursive", false);
  arguments.Insert("include_deleted", false);
  arguments.Insert("include_has_explicit_shared_members", business);
  arguments.Insert(business ? "include_mounted_folders" : "include_media_info", business);
  return arguments;
}

// Dropbox has no metadata for the top of a namespace, which a team folder can be.
bool IsTopOfNamespace(const std::string& id, const _CURLRTN& answer) {
  return http::ClassOf(answer.status) == http::k4xx && id != Records::PathOf(id) &&
         answer.Body().find("The root folder is unsupported.") != std::string_view::npos;
}

// Dropbox answers 409 for many reasons; the one for this call is at `reason`.
bool IsMissing(const _CURLRTN& answer, const char* reason) {
  return answer.status == http::kConflict && ErrorTextAt(answer, reason) == "not_found";
}

}  // namespace

AERROR DropboxBiz::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id) return AERROR::ACCESS_VIOLATION;
  tracker_.shown().Listed(id);
  return ListFolder("GetFileList", Records::PathOf(id), [&](const JsonObject& entry) {
    _FS_FILE_V2 record;
    records_.FillData(entry, &record);
    if (sink) sink->AddFile(&record);
    return AERROR::SUCCESS;
  });
}

AERROR DropboxBiz::ListFolder(const char* name, const std::string& path,
                              const std::function<AERROR(const JsonObject& entry)>& take) {
  std::string cursor;
  const auto ask = [&](CURLImpl& curl) {
    return cursor.empty() ? PerformCall(curl, "list_folder", ListArguments(edition_, path))
                          : PerformCall(curl, "list_folder/continue", JsonOf({{"cursor", cursor}}));
  };
  const auto read = [&](const JsonObject& page) {
    if (!page["entries"].IsArray()) return AERROR::FAILED;
    const std::vector<JsonObject> entries = page.ItemsAt("entries");
    for (const JsonObject& entry : std::views::reverse(entries)) {
      if (entry.TextAt(".tag") == "deleted") continue;  // since the first page
      if (const AERROR result = take(entry)) return result;
    }
    if (!static_cast<bool>(page.GetObject("has_more"))) return AERROR::SUCCESS;
    cursor = page.TextAt("cursor");
    return cursor.empty() ? AERROR::FAILED : AERROR::RETRY;
  };
  _CURLRTN answer;
  const AERROR result = Query<Backoff>(name, ask, OnJson(read), {}, {}, &answer);
  return IsMissing(answer, "error/path/.tag") ? AERROR::FILE_NOT_FOUND : result;
}

AERROR DropboxBiz::GetMetadata(const char* name, const std::string& path, JsonObject& metadata,
                               _CURLRTN& answer) {
  const AERROR result = Call(name, "get_metadata", JsonOf({{"path", path}}),
                             OnJson([&](const JsonObject& item) { metadata = item; }), &answer);
  // Nothing can have a path that Dropbox doesn't take.
  const bool is_missing = IsMissing(answer, "error/path/.tag") ||
                          ErrorTextAt(answer, "error/path/.tag") == "malformed_path";
  return is_missing ? AERROR::FILE_NOT_FOUND : result;
}

AERROR DropboxBiz::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !out) return AERROR::ACCESS_VIOLATION;
  if (!*id) {
    DescribeRoot(out);
    return AERROR::SUCCESS;
  }
  JsonObject metadata;
  _CURLRTN answer;
  const AERROR result = GetMetadata("GetFileInfo", Records::PathOf(id), metadata, answer);
  if (IsTopOfNamespace(id, answer)) {
    out->id = id;
    return AERROR::SUCCESS;
  }
  if (result != AERROR::SUCCESS) return result;
  try {
    records_.FillData(metadata, out);
  } catch (AERROR) {
    return AERROR::FAILED;
  }
  return AERROR::SUCCESS;
}

AERROR DropboxBiz::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::ACCESS_VIOLATION;
  const std::string path = Records::PathOf(id);
  return MoveTo("Rename", path, Records::FolderOf(path), record);
}

AERROR DropboxBiz::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::ACCESS_VIOLATION;
  return MoveTo("Move", Records::PathOf(id), Records::PathOf(folder), record);
}

AERROR DropboxBiz::MoveTo(const char* name, const std::string& from, const std::string& folder_path,
                          _FS_FILE_V2* record) {
  bool is_refused_name = false;
  const auto move = [&](const std::string& source, const std::string& target,
                        const StatusHandlers& handlers = {}) {
    const JsonObject arguments = JsonOf({{"from_path", source},
                                         {"to_path", target},
                                         {"allow_shared_folder", false},
                                         {"autorename", false},
                                         {"allow_ownership_transfer", false}});
    _CURLRTN answer;
    const AERROR result = Call(name, "move_v2", arguments, handlers, &answer);
    is_refused_name = ErrorTextAt(answer, "error/to/.tag") == "disallowed_name";
    const bool is_missing = !answer.repeated && IsMissing(answer, "error/from_lookup/.tag");
    return is_missing ? AERROR::FILE_NOT_FOUND : result;
  };
  const StatusHandlers fills = OnJson([&](const JsonObject& moved) {
    records_.FillData(moved["metadata"], record);
    if (record->attr & kAttrFolder) tracker_.shown().Listed(record->id);
  });
  const std::string to = records_.StoredPath(folder_path, record->name);
  if (from == to || platform::ToLower(from) != platform::ToLower(to)) {
    const AERROR result = move(from, to, fills);
    const std::string other = is_refused_name ? records_.OtherPath(folder_path, record->name) : to;
    return other == to ? result : move(from, other, fills);
  }

  // Dropbox confirms a rename that only changes capitals, and yet leaves the name as it was.
  const std::string aside = folder_path + "/" + MakeAsideName(to.substr(folder_path.size() + 1));
  AERROR result = move(from, aside);
  HostCall::Current().TakeTime();
  if (result == AERROR::SUCCESS) result = move(aside, to, fills);
  if (result == AERROR::SUCCESS || result == AERROR::FILE_NOT_FOUND) return result;
  // Either step may have been taken, and only its answer lost.
  const AERROR restored = move(aside, from);
  if (restored != AERROR::SUCCESS && restored != AERROR::FILE_NOT_FOUND) {
    TS_LOG(ERROR, kLogProtocol, "%s: %s may have stayed on the server as %s", name, from.c_str(),
           aside.c_str());
  }
  return result;
}

AERROR DropboxBiz::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent || !record) return AERROR::ACCESS_VIOLATION;
  const StatusHandlers handlers = OrCannotMake(OnJson([&](const JsonObject& made) {
    records_.FillData(made["metadata"], record, "folder");
    tracker_.shown().Listed(record->id);
  }));
  const std::string path = Records::PathOf(parent) + "/" + record->name;
  return Call("CreateDirectory", "create_folder_v2",
              JsonOf({{"path", path}, {"autorename", false}}), handlers);
}

AERROR DropboxBiz::Delete(_FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!record) return AERROR::ACCESS_VIOLATION;
  const std::string path = Records::PathOf(record->id);
  if (record->attr & kAttrFolder && !GoesWithContent(*record)) {
    // Dropbox deletes a folder with all that is in it, also with what has come a moment ago.
    const AERROR result = ListFolder(
        "Delete", path, [](const JsonObject& /*entry*/) { return AERROR::DIR_NOT_EMPTY; });
    if (result != AERROR::SUCCESS) return result;
  }
  _CURLRTN answer;
  const AERROR result = Call("Delete", "delete_v2", JsonOf({{"path", path}}), {}, &answer);
  return IsMissing(answer, "error/path_lookup/.tag") ? AERROR::FILE_NOT_FOUND : result;
}

AERROR DropboxBiz::GetShareableLink(_FS_FILE_V2* record, std::string& link) {
  if (!record) return AERROR::INVALID_PARAMETER;
  const std::string path = Records::PathOf(record->id);
  std::string url;
  const auto ask = [&](CURLImpl& curl) {
    SelectRoot(curl);
    return Perform(curl, "POST", api_ + "/sharing/create_shared_link_with_settings",
                   JsonOf({{"path", path}}));
  };
  const auto exists_already = [&](_CURLRTN& answer) {
    if (ErrorTextAt(answer, "error/.tag") != "shared_link_already_exists") return AERROR::FAILED;
    url = ErrorTextAt(answer, "error/shared_link_already_exists/metadata/url");
    return url.empty() ? FindLink(path, url) : AERROR::SUCCESS;
  };
  const AERROR result = Query<Backoff>(
      "GetShareableLink", ask, OnJson([&](const JsonObject& made) { url = made.TextAt("url"); }),
      {{http::kConflict, exists_already}});
  if (result != AERROR::SUCCESS) return result;
  if (url.empty()) return AERROR::FAILED;
  link = std::move(url);
  return AERROR::SUCCESS;
}

AERROR DropboxBiz::FindLink(const std::string& path, std::string& link) {
  const auto ask = [&](CURLImpl& curl) {
    SelectRoot(curl);
    // Otherwise the links of the folders above come too, which open far more than the item.
    return Perform(curl, "POST", api_ + "/sharing/list_shared_links",
                   JsonOf({{"path", path}, {"direct_only", true}}));
  };
  return Query<Backoff>("GetShareableLink", ask, OnJson([&](const JsonObject& found) {
                          link = found["links"][0].TextAt("url");
                        }));
}

}  // namespace DROPBOX_BIZ
