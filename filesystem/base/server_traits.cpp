#include "filesystem/base/server_traits.h"

#include <algorithm>
#include <cerrno>

#include "common/protocol_call.h"
#include "common/protocol_table.h"
#include "common/rfc3339.h"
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
          .limits_names = is(ProtocolRow::kLimitsNames),
          .has_windows_names = is(ProtocolRow::kWindowsNames),
          .writes_in_place = is(ProtocolRow::kWritesInPlace),
          .reads_whole_files = has(kFeatureWholeFileReads),
          .uploads_on_create = has(kFeatureUploadOnCreate),
          .probes_writable = has(kFeatureProbeWritable),
          .skips_empty_uploads = has(kFeatureSkipEmptyUpload),
          .misstates_sizes = is(ProtocolRow::kMisstatesSizes),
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

std::string ServerTraits::ToLocalTime(const std::string& text) const {
  return has_wall_clock_times ? AdjustServerTimeOffset(text) : text;
}

std::string ServerTraits::ToServerTime(time_t time) const {
  return has_wall_clock_times ? AdjustOffsetForServerTime(time) : NoAdjustOffsetForServerTime(time);
}

int ServerTraits::CheckNewPath(std::string_view path) const {
  constexpr size_t kLongestLimitedName = 250, kLongestLimitedPath = 1024;
  constexpr unsigned char kDelete = 0x7F;
  const std::string_view name = path.substr(path.rfind('/') + 1);
  const auto is_refused = [this](unsigned char c) {
    return c < ' ' || (limits_names && c == kDelete);
  };
  if ((refuses_control_characters || limits_names || has_windows_names) &&
      std::ranges::any_of(name, is_refused)) {
    return -EINVAL;
  }
  const bool has_windows_name = name.find_first_of("\"*:<>?\\|") == name.npos &&
                                !name.starts_with(' ') && !name.ends_with(' ') &&
                                !name.ends_with('.');
  if (has_windows_names && !has_windows_name) return -EINVAL;
  // The first name is the container's.
  const size_t inner = std::min(path.find('/', 1), path.size() - 1) + 1;
  const bool is_long =
      name.size() > kLongestLimitedName || path.size() - inner > kLongestLimitedPath;
  return limits_names && is_long ? -ENAMETOOLONG : 0;
}
