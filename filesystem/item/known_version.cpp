#include "filesystem/item/known_version.h"

#include <cstdlib>
#include <utility>

#include "common/rfc3339.h"

KnownVersion::KnownVersion(ServerTraits server, const _FS_FILE_V2& listed)
    : _FS_FILE_EXT{listed}, server_(server) {
  if (IsFolder()) size = 0;
  server_size = size;
  TakeTimes(listed);
  time_.is_rounded = IsRounded(listed);
  if (time_.is_rounded) listed_mtime = listed.mtime;
}

FileVersion KnownVersion::Last() const {
  return {server_size, server_mtime, time_.is_assumed, time_.is_rounded};
}

std::vector<FileVersion> KnownVersion::Versions() const {
  if (!time_.is_expected) return {Last()};
  const FileVersion changed{.size = server_size, .mtime = expected_mtime_, .is_assumed = true};
  if (expected_mtime_.empty()) return {changed};
  return {Last(), changed};
}

std::pair<long long, std::string> KnownVersion::AsListed() const {
  return {server_size, listed_mtime.empty() ? server_mtime : listed_mtime};
}

bool KnownVersion::IsRounded(const _FS_FILE_V2& listed) const {
  return server_.lists_rounded_times && !IsFolder() && IsWholeMinute(listed.mtime);
}

bool KnownVersion::IsSame(const _FS_FILE_V2& reported, bool is_listed) const {
  const bool replaced =
      !server_.ids_are_paths && !reported.id.empty() && !id.empty() && reported.id != id;
  if (replaced || (!IsFolder() && reported.size != server_size)) return false;
  const bool is_rounded = is_listed && IsRounded(reported);
  return (is_rounded && reported.mtime == listed_mtime) ||
         Last().Matches({.size = server_size, .mtime = reported.mtime, .is_rounded = is_rounded});
}

// The access time has no say: on many servers our own download moves it.
bool KnownVersion::DiffersFrom(const _FS_FILE_V2& reported) const {
  const auto time_differs = [this](const std::string& local, const std::string& server,
                                   const std::string& told) {
    if (told.empty()) return false;
    return server_.keeps_own_times ? server != told : local != server_.ToLocalTime(told);
  };
  return IsOther(reported) || (!IsFolder() && size != reported.size) ||
         (!ctime.empty() && time_differs(ctime, server_ctime, reported.ctime)) ||
         time_differs(mtime, server_mtime, reported.mtime);
}

void KnownVersion::Take(const _FS_FILE_V2& reported, bool is_listed) {
  // The attribute bits that a fresh record does not carry: read-only, hidden, offline-only and
  // others.
  constexpr unsigned kLocallyKept = 0x35c;
  constexpr unsigned kKind = kAttrFile | kAttrFolder | kAttrRoot;
  if (!IsSame(reported, is_listed)) {
    time_.is_past = false;
    if (!is_listed) listed_mtime.clear();  // It was the former version's.
  }
  attr = (attr & (kLocallyKept | kKind)) | (reported.attr & ~kKind);
  size = server_size = IsFolder() ? 0 : reported.size;
  ctx = reported.ctx;
  parents = reported.parents;
  time_.is_rounded = is_listed && IsRounded(reported);
  time_.is_assumed = false;
  TakeTimes(reported);
}

// Where the server keeps its own times, the local ones stay for as long as the server's do.
void KnownVersion::TakeTimes(const _FS_FILE_V2& reported, bool modified) {
  if (modified) {
    // So that it isn't taken for somebody else's save.
    if (!reported.mtime.empty()) server_mtime = reported.mtime;
    return;
  }
  const auto take = [this](std::string& local, std::string& server, const std::string& text) {
    if (text.empty() || (server_.keeps_own_times && server == text)) return;
    server = text;
    local = server_.ToLocalTime(text);
  };
  take(ctime, server_ctime, reported.ctime);
  take(atime, server_atime, reported.atime);
  take(mtime, server_mtime, reported.mtime);
}

bool KnownVersion::TakeAnswer(const _FS_FILE_V2& found, bool had_content, bool is_new,
                              bool modified) {
  CorrectAssumedTime(found, modified);
  if (is_new) TakeExpectedTime(found, modified);
  // Programs go on seeing the listed time, unless that was the former version's, too.
  if (time_.is_rounded && found.size == server_size && (!had_content || !IsOther(found))) {
    if (IsOther(found)) listed_mtime.clear();
    server_ctime = found.ctime;
    server_atime = found.atime;
    server_mtime = found.mtime;
    if (std::exchange(time_.is_former, false)) mtime = server_.ToLocalTime(found.mtime);
  }
  if (IsOther(found)) return false;
  time_.is_rounded = false;
  if (is_new) time_.is_assumed = false;
  if (server_.compares_versions && ctx.empty()) ctx = found.ctx;
  return true;
}

void KnownVersion::TakeUpload(const _FS_FILE_V2& uploaded) {
  Take(uploaded);
  time_.is_assumed = server_.lists_rounded_times;
  time_.is_past = false;
}

void KnownVersion::CorrectAssumedTime(const _FS_FILE_V2& found, bool modified) {
  if (!time_.is_assumed || found.size != server_size) return;
  const auto assumed = ParseRFC3339(server_mtime), stored = ParseRFC3339(found.mtime);
  if (!assumed || !stored || std::abs(*assumed - *stored) != 1) return;
  server_mtime = found.mtime;
  if (!server_.keeps_own_times && !modified) mtime = server_.ToLocalTime(found.mtime);
}

bool KnownVersion::TakeMove(const _FS_FILE_V2& moved, bool keeps_times, bool modified) {
  TakeContext(moved);
  parents = moved.parents;
  if (!keeps_times && modified) ExpectTime("");
  if (keeps_times && IsOther(moved)) return false;
  TakeTimes(moved, modified);
  return true;
}

void KnownVersion::TakeContext(const _FS_FILE_V2& moved) {
  if (!server_.compares_versions || !IsOther(moved)) ctx = moved.ctx;
}

void KnownVersion::TakeOver(const _FS_FILE_EXT& replaced) {
  ctx = replaced.ctx;
  parents = replaced.parents;
  server_size = 0;
  server_mtime = replaced.server_mtime;
}

KnownVersion::News KnownVersion::TakeListedTime(const _FS_FILE_V2& listed) {
  if (!IsRounded(listed)) return News::kToTake;
  const bool same_time = std::exchange(listed_mtime, listed.mtime) == listed.mtime ||
                         SameServerTime(server_mtime, listed.mtime);
  const bool alike = listed.size == size && listed.id == id;
  if (alike && same_time) return News::kNone;
  if (alike && !time_.is_rounded) {
    // It may only be the listing's clock, after a change to summer time.
    if (!IsAnHourOff(server_mtime, listed.mtime)) mtime = server_.ToLocalTime(listed.mtime);
    return News::kInDoubt;
  }
  // What nobody has looked up, no program has opened.
  time_.is_former = same_time && (time_.is_former || !time_.is_rounded);
  return News::kToTake;
}

bool KnownVersion::ShowTimeOfOther(const _FS_FILE_V2& reported) {
  if (reported.mtime.empty() || !IsListedAsOther(reported)) return false;
  // An older one is most likely from before our own save: some services' listings lag behind.
  if (RFC3339ToLocalTM(reported.mtime) < RFC3339ToLocalTM(server_mtime) &&
      !SameServerTime(server_mtime, reported.mtime)) {
    return false;
  }
  const bool only_rounded = IsRounded(reported) && reported.size == server_size;
  if (!only_rounded) mtime = server_.ToLocalTime(reported.mtime);
  return true;
}

void KnownVersion::ExpectTime(const std::string& time) {
  time_.is_expected = true;
  expected_mtime_ = time;
}

void KnownVersion::TakeExpectedTime(const _FS_FILE_V2& reported, bool modified) {
  const bool same_size = reported.size == server_size;
  // Of a file that has replaced the server's, the record has no size to tell that one by.
  if (!time_.is_expected || (!same_size && modified)) return;
  const bool not_yet = same_size && reported.mtime == server_mtime;
  if (not_yet && !expected_mtime_.empty()) return;
  time_.is_expected = false;
  const FileVersion expected{.size = server_size, .mtime = expected_mtime_, .is_assumed = true};
  if (expected.Matches({.size = reported.size, .mtime = reported.mtime}))
    TakeTimes(reported, modified);
}
