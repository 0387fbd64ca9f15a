#include "filesystem/base/server_traits.h"

#include <algorithm>

#include "common/protocol_call.h"
#include "common/protocol_table.h"
#include "common/text.h"

namespace {

std::vector<std::string> TypesOf(IProtocol_V2& connector) {
  char* types = nullptr;
  const AERROR result =
      CallProtocol(connector, nullptr, [&](char**) { return connector.GetType(&types); });
  return tokenize(result == AERROR::SUCCESS ? OrEmpty(types) : "", ';');
}

bool WritesInPlace(const std::string& type) {
  return FindProtocol(type).trait == ProtocolRow::Trait::kWritesInPlace;
}

}  // namespace

ServerTraits ServerTraits::Of(IProtocol_V2& connector) {
  const auto has = [word = connector.GetFeature()](unsigned long long bits) -> bool {
    return word & bits;
  };
  const std::vector<std::string> types = TypesOf(connector);
  const auto is = [&](std::string_view type) { return std::ranges::count(types, type) > 0; };
  const bool ftp = is("ftp") || is("ftps") || is("ad_ftp");
  const bool plain_disk = ftp || is("sftp");
  return {.ids_are_paths = has(kFeaturePathIds | kFeatureStoredPathIds),
          .ids_follow_names = has(kFeaturePathIds),
          .rename_replaces = has(kFeaturePathIds),
          .has_real_folders = has(kFeaturePathIds) || plain_disk,
          .refuses_control_characters = ftp,
          .writes_in_place = std::ranges::any_of(types, WritesInPlace),
          .reads_whole_files = has(kFeatureWholeFileReads),
          .uploads_on_create = has(kFeatureUploadOnCreate),
          .probes_writable = has(kFeatureProbeWritable),
          .skips_empty_uploads = has(kFeatureSkipEmptyUpload),
          .has_true_times = has(kFeatureTrueTimes),
          .has_wall_clock_times = has(kFeatureLocalTimes),
          .keeps_own_times = has(kFeatureServerTimes),
          .lists_rounded_times = plain_disk,
          .reports_changes = has(kFeatureReportsChanges),
          .lists_in_background = has(kFeatureAsyncListing),
          .sends_notices = has(kFeatureReportsChanges | kFeatureAsyncListing),
          .listing_lags = has(kFeatureLaggingListing),
          .may_hide_dot_names = is("dav")};
}
