#include <algorithm>
#include <utility>

#include "connectors/common/item_path.h"
#include "connectors/common/quick_move.h"
#include "connectors/webdav/webdav.h"

namespace WEBDAV {
namespace {

constexpr long kQuickMoveSeconds = 15;

// Never the root: its id is also that of a record that has not reached the server yet.
bool IsItemId(const std::string& id) { return DepthOf(id) > 0; }

// A 207 to a DELETE or MOVE lists the items that stayed where they were.
AERROR CheckWhole(const _CURLRTN& answer) {
  MultistatusParser parser;
  parser.Feed(answer.Body());
  const Multistatus report = parser.Finish();
  if (!report.well_formed) return AERROR::FAILED;
  const bool refused = std::ranges::any_of(report.nodes, [](const nodeinfo& node) {
    return node.status >= http::k4xx && node.status != http::kNotFound;
  });
  return refused ? AERROR::ACCESS_DENIED : AERROR::SUCCESS;
}

}  // namespace

bool WebDAV::MayBePage(const _CURLRTN& answer) {
  // Of what some servers say to a change: "Resource /a/b has been created."
  constexpr size_t kLongestNote = 2048;
  return answer.status == http::kOk ? !answer.Body().empty() : answer.Body().size() > kLongestNote;
}

// Whether a DELETE or MOVE that was answered with a success has been carried out.
AERROR WebDAV::CheckDone(const _CURLRTN& answer) {
  if (answer.status == http::kMultiStatus) return CheckWhole(answer);
  return MayBePage(answer) ? AERROR::TIMEDOUT : AERROR::SUCCESS;  // The host will look.
}

AERROR WebDAV::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> target = ChildId(folder, record->name);
  if (!IsItemId(id) || !target) return AERROR::INVALID_NAME;
  // A server clears the destination first, which here would be the only copy.
  if (EncodePath(id) == EncodePath(*target)) return _GetFileInfo(*target, record);

  if (const AERROR result = SendMove(id, *target, *record, msg)) return result;
  true_sizes_.NoteRead(*target, record->size);
  // It has been carried out, whatever comes of the look at it, unless that finds nothing.
  _FS_FILE_V2 moved = *record;
  const AERROR look = _GetFileInfo(*target, &moved);
  if (look == AERROR::FILE_NOT_FOUND) return AERROR::TIMEDOUT;  // The host will look.
  if (look == AERROR::SUCCESS) {
    *record = std::move(moved);
  } else {
    record->id = *target;  // The old one may soon be another item's.
  }
  return AERROR::SUCCESS;
}

// A server behind a proxy may not recognise itself in the drive's URL. Where only the proxy speaks
// TLS, Apache says so with a 502, and wants the URL that it is spoken to by; others want the path
// alone. But that 502 may as well be the proxy's own, when the move may have been carried out.
AERROR WebDAV::SendMove(const std::string& from, const std::string& to, const _FS_FILE_V2& item,
                        char** msg) {
  const bool must_be_new = item.attr & kAttrMustBeNew;
  const bool is_known = knows_destination_;
  Destination destination = destination_;
  int refusal = 0;
  bool is_to_repeat = false;

  const auto send = [&](CURLImpl& curl) {
    is_to_repeat = false;
    const Address server = address();
    curl.SetRequest("MOVE");
    curl.LeaveRepeatingToCaller();
    curl.AddHeader("Overwrite", must_be_new ? "F" : "T");
    if (IsQuickMove(item)) {
      curl.SetLowSpeedTimeout(kQuickMoveSeconds);
    } else {
      curl.ExpectLateAnswer();
    }
    const auto move = [&](const char* ending) {
      curl.SetURL(server.UrlOf(from) + ending);
      curl.AddHeader("Destination", server.DestinationOf(to, destination) + ending);
      return curl.PerformGet();
    };
    return WithUrlEnding(item.attr & kAttrFolder, move);
  };
  const auto moved = [&](_CURLRTN& answer) {
    destination_ = destination;
    knows_destination_ = true;
    return CheckDone(answer);
  };
  const auto refused = [&](_CURLRTN& answer) {
    if (must_be_new && answer.status == http::kPreconditionFailed) return AERROR::ALREADY_EXISTS;
    if (refusal == 0) refusal = answer.status;
    if (!is_known && std::exchange(destination, Destination::kPath) != Destination::kPath)
      return AERROR::RETRY;
    return refusal == http::kNotFound ? AERROR::FILE_NOT_FOUND : AERROR::ACCESS_DENIED;
  };
  const auto not_passed_on = [&](_CURLRTN&) {
    if (is_known || !address().IsHttps()) return AERROR::TIMEDOUT;
    const bool is_first = destination == Destination::kUrl;
    destination_ = destination = is_first ? Destination::kOpenUrl : Destination::kUrl;
    _FS_FILE_V2 source = item;
    is_to_repeat = is_first && _GetFileInfo(from, &source) == AERROR::SUCCESS;
    return is_to_repeat ? AERROR::RETRY : AERROR::TIMEDOUT;
  };
  _CURLRTN last;
  AERROR result;
  do {
    result = Query<WebDAVMutationBackoff>(
        "Move", send, {{http::k2xx, moved}, {http::k4xx, refused}},
        {{http::kBadGateway, not_passed_on}}, UnreachableServer(), &last);
  } while (result == AERROR::RETRY && is_to_repeat);
  ExplainLock(last, msg);
  return result;
}

AERROR WebDAV::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  if (!parent || !record) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> id = ChildId(parent, record->name);
  if (!id) return AERROR::INVALID_NAME;

  bool by_page = false;
  const auto made = [&](const _CURLRTN& answer) {
    by_page = MayBePage(answer);
    return AERROR::SUCCESS;
  };
  _CURLRTN last;
  const AERROR result = Query<WebDAVMutationBackoff>(
      __func__, [&](CURLImpl& curl) { return SendBare(curl, "MKCOL", *id, true); },
      {{http::k2xx, made}, {http::k3xx, AERROR::FOLDER_CREATION_FAILED}},
      {{http::kForbidden, AERROR::ACCESS_DENIED},
       {http::kMethodNotAllowed, AERROR::FOLDER_CREATION_FAILED}},  // The name is taken.
      UnreachableServer(), &last);
  ExplainLock(last, msg);
  if (result != AERROR::SUCCESS) return result;
  record->attr = kAttrFolder;
  return Confirm(*id, record, by_page);
}

AERROR WebDAV::Delete(_FS_FILE_V2* record, char** msg) {
  if (!record) return AERROR::INVALID_PARAMETER;
  if (!IsItemId(record->id)) return AERROR::INVALID_NAME;
  const bool folder = record->attr & kAttrFolder;
  // A folder may have taken the file's name. Many servers delete none to this depth, but some
  // refuse it for files too.
  bool item_alone = !folder;
  const auto listed = folder ? std::string() : listed_tags_.Find(*record);
  if (!listed) return AERROR::RETRY;  // Only who has looked at the file again may delete it.
  std::string tag = *listed;

  const auto refused = [&](_CURLRTN&) {
    _FS_FILE_V2 found;
    const bool is_file = std::exchange(item_alone, false) &&
                         _GetFileInfo(record->id, &found) == AERROR::SUCCESS &&
                         (found.attr & kAttrFile);
    return is_file ? AERROR::RETRY : AERROR::FAILED;
  };
  const auto changed = [&, was_told = false](_CURLRTN&) mutable {
    _FS_FILE_V2 now;
    const AERROR look = _GetFileInfo(record->id, &now);
    if (look == AERROR::FILE_NOT_FOUND) return look;
    const bool is_same =
        look == AERROR::SUCCESS && now.size == record->size && now.mtime == record->mtime;
    if (!is_same || tag.empty()) return AERROR::TIMEDOUT;  // The host will look whose it is.
    if (std::exchange(was_told, true)) keeps_tags_ = false;
    tag = listed_tags_.Find(*record).value_or("");
    return AERROR::RETRY;
  };
  _CURLRTN last;
  const AERROR result = Query<WebDAVDeleteBackoff>(
      __func__,
      [&](CURLImpl& curl) {
        if (item_alone) curl.AddHeader("Depth", "0");
        if (!tag.empty() && keeps_tags_) curl.AddHeader("If-Match", tag);
        return SendBare(curl, "DELETE", record->id, folder);
      },
      {{http::k2xx, CheckDone}},
      {{http::kBadRequest, refused},
       {http::kForbidden, AERROR::ACCESS_DENIED},
       {http::kNotFound, AERROR::FILE_NOT_FOUND},
       {http::kPreconditionFailed, changed}},
      UnreachableServer(), &last);
  ExplainLock(last, msg);
  return result;
}

_CURLRTN WebDAV::SendBare(CURLImpl& curl, const char* method, const std::string& id, bool folder) {
  curl.SetRequest(method);
  return WithUrlEnding(folder, [&](const char* ending) {
    curl.SetURL(address().UrlOf(id) + ending);
    return curl.PerformGet();
  });
}

}  // namespace WEBDAV
