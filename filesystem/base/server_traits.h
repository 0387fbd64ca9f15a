// What kind of server a tree stands on. Only here are a connector's types read, and what of its
// feature word stays the same while it is mounted, but for what concerns its root.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

struct IProtocol_V2;

// Read when the connector is added to the drive; every node has a copy, which needs no lock.
struct ServerTraits {
  static ServerTraits Of(IProtocol_V2& connector);

  // ---- Ids and names ----
  bool ids_are_paths : 1;     // Else an item keeps its id when it is renamed or moved.
  bool ids_follow_names : 1;  // An id is the folder's, "/" and the name: known without asking.
  bool rename_replaces : 1;   // A move goes over whatever has the name, also over a folder.
  bool has_real_folders : 1;  // Of paths: a look-up finds a folder, which is no mere prefix.
  bool refuses_control_characters : 1;  // In names: a line break would end the command.
  bool limits_names : 1;                // See ProtocolRow::kLimitsNames.
  bool has_windows_names : 1;           // See ProtocolRow::kWindowsNames.
  // Why it would refuse a new item at that path on its drive: a negative errno, or 0.
  int CheckNewPath(std::string_view path) const;

  // ---- Content ----
  bool writes_in_place : 1;      // An upload empties the old copy first.
  bool reads_whole_files : 1;    // It sends no ranges.
  bool uploads_on_create : 1;    // A new file goes up at once, empty.
  bool probes_writable : 1;      // A folder's first new file tells whether it takes any.
  bool skips_empty_uploads : 1;  // It stores no file of no bytes.
  bool misstates_sizes : 1;      // Only a read tells how long some files are.
  bool compares_versions : 1;    // An upload replaces only the one that the record's `ctx` names.

  // ---- Times ----
  bool has_true_times : 1;        // Time texts name the true instant.
  bool has_wall_clock_times : 1;  // They are to be shifted by the local offset.
  bool keeps_own_times : 1;       // It takes none from us.
  bool lists_rounded_times : 1;   // In the manner of `ls`, by a clock whose offset is a guess.
  // Its text as a record keeps it for programs, and theirs as it wants it.
  std::string ToLocalTime(const std::string& text) const;
  std::string ToServerTime(time_t time) const;
  // Whether it is known to leave a file's time alone when it renames it.
  bool MovesKeepTimes() const { return ids_follow_names || lists_rounded_times; }

  // ---- Listings and notices ----
  bool reports_changes : 1;      // A folder need be listed only once.
  bool lists_in_background : 1;  // The rest of a listing may come as notices.
  bool sends_notices : 1;        // For either reason.
  bool listing_lags : 1;         // Behind our own writes.
  bool may_hide_dot_names : 1;   // It serves such items, and yet may not list them.
};
