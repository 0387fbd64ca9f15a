#include <algorithm>
#include <utility>

#include "common/http/host_call.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "common/url.h"
#include "connectors/common/charset.h"
#include "connectors/webdav/webdav.h"

namespace WEBDAV {
namespace {

constexpr char kQuotaProperties[] = "<D:quota-available-bytes/><D:quota-used-bytes/>";
constexpr std::chrono::seconds kQuotaPeriod(6);
constexpr unsigned long long kUnlimitedSpace = 1ULL << 51;
constexpr unsigned kAttrSharePoint = 0x200;

std::string GetProps(const char* properties) {
  return std::string(R"(<?xml version="1.0" encoding="utf-8" ?>)"
                     R"(<D:propfind xmlns:D="DAV:"><D:prop>)") +
         properties + "</D:prop></D:propfind>";
}

// One record that the host doesn't take must not hide the others.
void Report(IFileList* sink, const _FS_FILE_V2& record) try {
  sink->AddFile(&record);
} catch (...) {
  TS_LOG(WARNING, kLogProtocol, "GetFileList: the host refused [%s]", record.id.c_str());
}

// Of a look that may have been repeated: some servers forbid for a moment what they are too busy
// for.
AERROR RefusalOf(const _CURLRTN& last, AERROR result) {
  if (result != AERROR::FAILED) return result;
  if (IsUnanswered(last.status)) return AERROR::TIMEDOUT;
  return last.status == http::kForbidden ? AERROR::ACCESS_DENIED : result;
}

// All that a listing says about a file's content.
std::string ListedAs(const nodeinfo& node) { return std::to_string(node.size) + " " + node.mtime; }

}  // namespace

_CURLRTN WebDAV::Propfind(CURLImpl& curl, const std::string& id, bool folder, Depth depth,
                          const char* properties, Multistatus* answer) {
  MultistatusParser parser;
  curl.SetRequest("PROPFIND");
  curl.AddHeader("Depth", static_cast<int>(depth));
  curl.AddHeader("Content-Type", "text/xml");
  curl.StreamAnswer([&parser](std::string_view bytes) { parser.Feed(bytes); });
  const _CURLRTN result = WithUrlEnding(folder, [&](const char* ending) {
    curl.SetURL(address().UrlOf(id) + ending);
    return curl.PerformPost(GetProps(properties));
  });
  *answer = parser.Finish();
  NoteTaken(result);
  return result;
}

bool WebDAV::IsWellFormed(const Multistatus& answer, const char* operation) {
  if (answer.well_formed) return true;
  TS_LOG(ERROR, kLogProtocol, "%s xml parse error for xmlParseMemory", operation);
  return false;
}

// Even an empty folder has its own entry.
bool WebDAV::HasItems(const Multistatus& answer, const char* operation) {
  if (!IsWellFormed(answer, operation)) return false;
  if (!answer.nodes.empty()) return true;
  TS_LOG(ERROR, kLogProtocol, "%s xml parse error for parsePropfindAnswer", operation);
  return false;
}

void WebDAV::FillRecord(const nodeinfo& node, std::string id, _FS_FILE_V2* record) const {
  record->name = get_file_name(id);
  if (convert_names_) {
    record->name = ConvertCharset("UTF-8", kLocaleCharset, record->name).value_or(record->name);
  }
  record->id = std::move(id);
  record->attr = node.folder ? kAttrFolder : kAttrFile;
  if (sharepoint_ && !node.folder) record->attr |= kAttrSharePoint;
  record->size = node.folder ? 0 : std::max(node.size, 0LL);
  record->mtime = record->atime = node.mtime;
  record->ctime = node.ctime.empty() ? node.mtime : node.ctime;
}

// A weak one stands for no certain version.
void WebDAV::NoteTag(const nodeinfo& node, const _FS_FILE_V2& record, bool looked_up) {
  const bool is_sure = keeps_tags_ && node.tag.starts_with('"');
  if (!node.folder) listed_tags_.Note(record, is_sure ? node.tag : "", looked_up);
}

AERROR WebDAV::GetFileList(const char* id, IFileList* sink, char**) {
  if (!id || !sink) return AERROR::INVALID_PARAMETER;
  const std::optional<int> depth = DepthOf(id);
  if (!depth) return AERROR::INVALID_NAME;

  Multistatus listing;
  _CURLRTN last;
  const AERROR result = Query<WebDAVExponentialBackoff>(
      __func__,
      [&](CURLImpl& curl) {
        return Propfind(curl, id, true, Depth::kChildren, kItemProperties, &listing);
      },
      {}, {{http::kNotFound, NotFound}}, {}, &last);
  if (result != AERROR::SUCCESS) return RefusalOf(last, result);
  if (!HasItems(listing, __func__)) return AERROR::FAILED;

  // Hrefs that can't be placed must not pass for an empty folder, whose items the host would drop.
  const Address server = address();
  if (!server.IdOf(listing.nodes.front().href)) {
    TS_LOG(ERROR, kLogProtocol, "%s: the server names [%s] by a path outside the drive", __func__,
           id);
    return AERROR::FAILED;
  }
  // A file that has taken the name must not pass for an empty folder, which may be deleted.
  if (*depth > 0 && listing.nodes.size() == 1 && !listing.nodes.front().folder) {
    return AERROR::FILE_NOT_FOUND;
  }
  struct Unmeasured {
    const nodeinfo* node;
    _FS_FILE_V2 record;
  };
  std::vector<Unmeasured> unmeasured;
  _FS_FILE_V2 record;
  for (const nodeinfo& node : listing.nodes) {
    // The folder's own entry is known by its depth, in whatever capitals the server spells it.
    std::string child = server.IdOf(node.href).value_or("");
    if (DepthOf(child) != *depth + 1 || node.status == http::kNotFound) continue;
    FillRecord(node, std::move(child), &record);
    const auto known = true_sizes_.Find(record.id, ListedAs(node));
    if (known) record.size = known->size;
    if (known || node.folder || node.size >= 0) {
      NoteTag(node, record, /*looked_up=*/false);
      Report(sink, record);
    } else {
      unmeasured.push_back({&node, record});
    }
  }
  const AERROR measured = ForEachAtOnce(unmeasured, [this](Unmeasured& file) {
    const AERROR result = Measure(*file.node, &file.record);
    if (result == AERROR::SUCCESS || result == AERROR::TIMEDOUT) return result;
    // One that the server can't generate now must not close the folder.
    file.record.size = kUnreadableSize;
    return AERROR::SUCCESS;
  });
  if (measured != AERROR::SUCCESS) return measured;
  for (const Unmeasured& file : unmeasured) Report(sink, file.record);
  return AERROR::SUCCESS;
}

AERROR WebDAV::Measure(const nodeinfo& node, _FS_FILE_V2* record) {
  bool packed = false;
  if (const AERROR result = MeasureContent(record->id, &record->size, &packed)) return result;
  if (packed && node.size >= 0 && record->size != node.size) {
    TS_LOG(ERROR, kLogProtocol, "%s: the server packs [%s] unasked", __func__, record->id.c_str());
    return AERROR::FAILED;
  }
  true_sizes_.Learn(record->id, ListedAs(node), {.size = record->size});
  return AERROR::SUCCESS;
}

AERROR WebDAV::MeasureContent(const std::string& id, long long* size, bool* packed) {
  const std::string url = address().UrlOf(id);
  *size = 0;
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(url);
    curl.AddHeader("Accept-Encoding", "identity");  // Else it is the packed size.
    return curl.PerformHead();
  };
  const auto read = [&](const _CURLRTN& answer) {
    *size = ParseInteger(answer.Header("Content-Length")).value_or(0);
    return AERROR::SUCCESS;
  };
  // Not every server knows HEAD.
  _CURLRTN answer;
  AERROR result =
      Query(__func__, ask,
            {{http::k2xx, read}, {http::k4xx, AERROR::SUCCESS}, {http::k5xx, AERROR::SUCCESS}}, {},
            {}, &answer);
  if (result == AERROR::SUCCESS && *size <= 0) {
    SizeGauge gauge;
    gauge.counts = true;
    RangedRead whole(0, 0, nullptr, &gauge);
    bool readable = true;
    const auto refused = [&](_CURLRTN&) {
      readable = false;
      return AERROR::SUCCESS;
    };
    const auto fetch = [&](CURLImpl& curl) {
      curl.SetURL(url);
      return Download(curl, whole);
    };
    result = Query(__func__, fetch, {{http::k4xx, refused}}, {},
                   {{CURLE_WRITE_ERROR, AERROR::SUCCESS}},  // The gauge has read enough.
                   &answer);
    *size = readable ? gauge.size() : kUnreadableSize;
  }
  *packed = !answer.Header("Content-Encoding").empty();
  if (result == AERROR::SUCCESS) true_sizes_.NoteMeasured(id, *size);
  return result;
}

AERROR WebDAV::GetFileInfo(const char* id, _FS_FILE_V2* out, char**) {
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  return DepthOf(id) ? _GetFileInfo(id, out) : AERROR::INVALID_NAME;
}

AERROR WebDAV::_GetFileInfo(const std::string& id, _FS_FILE_V2* out) {
  Multistatus info;
  _CURLRTN last;
  const auto look = [&](CURLImpl& curl) {
    return Propfind(curl, id, out->attr & kAttrFolder, Depth::kItem, kItemProperties, &info);
  };
  const StatusHandlers refusals = {{http::kNotFound, NotFound}};
  const AERROR result =
      HostCall::Current().is_in_haste()
          ? Query<WebDAVHurriedBackoff>(__func__, look, {}, refusals, UnreachableServer(), &last)
          : Query<WebDAVExponentialBackoff>(__func__, look, {}, refusals, UnreachableServer(),
                                            &last);
  if (result != AERROR::SUCCESS) return RefusalOf(last, result);
  if (!HasItems(info, __func__)) return AERROR::FAILED;  // A login page can be well-formed too.

  const nodeinfo& node = info.nodes.front();
  if (node.status == http::kNotFound) return AERROR::FILE_NOT_FOUND;
  FillRecord(node, address().IdOf(node.href).value_or(id), out);
  if (node.folder) return AERROR::SUCCESS;
  // By the tag the host leaves it to the server to spare other versions. A weak one stands for no
  // certain version, and SharePoint makes new ones of its documents.
  const bool is_sure =
      node.tag.starts_with('"') && compares_tags_.load().value_or(false) && !sharepoint_;
  out->ctx = is_sure ? node.tag : "";
  const auto known = true_sizes_.Find(out->id, ListedAs(node));
  if (known) out->size = known->size;
  const bool doubtful = node.size < 0 || !true_sizes_.HasRead(out->id, out->size);
  const AERROR measured = doubtful ? Measure(node, out) : AERROR::SUCCESS;
  NoteTag(node, *out, /*looked_up=*/true);
  return measured;
}

// A login page's server has none of the items.
AERROR WebDAV::NotFound(_CURLRTN& answer) {
  const std::string answered = SplitUrl(answer.Info(CURLINFO_EFFECTIVE_URL)).host;
  return answered == SplitUrl(answer.handle->url()).host ? AERROR::FILE_NOT_FOUND : AERROR::FAILED;
}

AERROR WebDAV::Confirm(const std::string& id, _FS_FILE_V2* record, bool by_page) {
  _FS_FILE_V2 item = *record;
  item.id = id;  // Certain, whatever the server has to add.
  AERROR result = _GetFileInfo(id, &item);
  if ((result == AERROR::TIMEDOUT || result == AERROR::RETRY) && !by_page) {
    TS_LOG(WARNING, kLogProtocol,
           "%s >> confirm PROPFIND unreachable (transient) after server op success on [%s]; "
           "reporting SUCCESS, metadata reconciles on next listing",
           "_GetFileInfo", id.c_str());
    result = AERROR::SUCCESS;
  }
  if (result == AERROR::SUCCESS) *record = std::move(item);
  // To the host, "not found" would speak of the item that it asked to move.
  return result == AERROR::FILE_NOT_FOUND ? AERROR::FAILED : result;
}

AERROR WebDAV::GetQuota(unsigned long long* total, unsigned long long* used) {
  const auto now = std::chrono::steady_clock::now();
  std::unique_lock lock(mutex_);
  const bool due = reports_quota_ && now >= next_quota_request_;
  if (due) next_quota_request_ = now + kQuotaPeriod;
  lock.unlock();

  if (due) RefreshQuota();
  if (total) *total = total_space();
  if (used) *used = used_space_;
  return AERROR::SUCCESS;
}

// After a failure the last figures stand.
void WebDAV::RefreshQuota() {
  TS_LOG(DEBUG, kLogProtocol, "%s", "GetQuota");
  Multistatus root;
  const AERROR result = Query<WebDAVExponentialBackoff>("GetQuota", [&](CURLImpl& curl) {
    return Propfind(curl, "", true, Depth::kItem, kQuotaProperties, &root);
  });
  if (result != AERROR::SUCCESS || !IsWellFormed(root, "GetQuota")) return;
  if (!root.quota) {
    reports_quota_ = false;
    return;
  }
  // Servers say "unknown" and "unlimited" with negative numbers.
  const unsigned long long used = root.quota->used < 0 ? 1 : root.quota->used;
  const unsigned long long available =
      root.quota->available > 0 ? root.quota->available : used + kUnlimitedSpace;
  used_space_ = used;
  set_total_space(used + available);
}

}  // namespace WEBDAV
