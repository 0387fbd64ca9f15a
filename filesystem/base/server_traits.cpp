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

}  // namespace

ServerTraits ServerTraits::Of(IProtocol_V2& connector) {
  const auto has = [word = connector.GetFeature()](unsigned long long bits) -> bool {
    return word & bits;
  };
  const std::vector<std::string> types = TypesOf(connector);
  const auto is = [&](ProtocolRow::Trait trait) {
    return std::ranges::any_of(types,
                               [=](const auto& type) { return FindProtocol(type).Is(trait); });
  };
  const bool shows_disk = is(ProtocolRow::kShowsDisk);
  return {.ids_are_paths = has(kFeaturePathIds | kFeatureStoredPathIds),
          .ids_follow_names = has(kFeaturePathIds),
          .rename_replaces = has(kFeaturePathIds),
          .has_real_folders = has(kFeaturePathIds) || shows_disk,
          .refuses_control_characters = is(ProtocolRow::kSpeaksFtp),
          .writes_in_place = is(ProtocolRow::kWritesInPlace),
          .reads_whole_files = has(kFeatureWholeFileReads),
          .uploads_on_create = has(kFeatureUploadOnCreate),
          .probes_writable = has(kFeatureProbeWritable),
          .skips_empty_uploads = has(kFeatureSkipEmptyUpload),
          .compares_versions = is(ProtocolRow::kComparesVersions),
          .has_true_times = has(kFeatureTrueTimes),
          .has_wall_clock_times = has(kFeatureLocalTimes),
          .keeps_own_times = has(kFeatureServerTimes),
          .lists_rounded_times = shows_disk,
          .reports_changes = has(kFeatureReportsChanges),
          .lists_in_background = has(kFeatureAsyncListing),
          .sends_notices = has(kFeatureReportsChanges | kFeatureAsyncListing),
          .listing_lags = has(kFeatureLaggingListing),
          .may_hide_dot_names = std::ranges::count(types, "dav") > 0};
}
