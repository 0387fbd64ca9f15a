#include "connectors/microsoft365/delta_feed.h"

namespace microsoft365 {

AERROR DeltaFeed::Start() {
  const auto read = [this](const JsonObject& page) {
    link_ = page.TextAt("@odata.deltaLink");
    return link_.empty() ? AERROR::FAILED : AERROR::SUCCESS;
  };
  return api_.GetJson(
      "GetLatestChangeId", start_url_, read,
      {{http::kForbidden, AERROR::FILE_NOT_FOUND}, {http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

AERROR DeltaFeed::Read(ChangeReport& report, const Take& take) {
  if (!link_.empty()) {
    const AERROR result = ReadPages(take);
    if (!link_.empty()) return result;
  }
  return report.ResyncFrom(Start());
}

// Leaves no link when the chain has ended.
AERROR DeltaFeed::ReadPages(const Take& take) {
  const auto ask = [this](CURLImpl& curl) {
    curl.AddHeader("Prefer", "deltashowremovedasdeleted, deltatraversepermissiongaps");
    return api_.Perform(curl, "GET", link_);
  };
  const auto read = [&](const JsonObject& page) {
    for (const JsonObject& item : page.ItemsAt("value")) {
      if (!item.Find("root")) take(item);
    }
    const std::string next_page = page.TextAt("@odata.nextLink");
    link_ = next_page.empty() ? page.TextAt("@odata.deltaLink") : next_page;
    return next_page.empty() ? AERROR::SUCCESS : AERROR::RETRY;
  };
  const auto ended = [this](_CURLRTN&) {
    link_.clear();
    return AERROR::FAILED;
  };
  return api_.Query("GetChanges", ask, OnJson(read),
                    {{http::kGone, ended}, {http::kNotFound, ended}, {http::kForbidden, ended}});
}

}  // namespace microsoft365
