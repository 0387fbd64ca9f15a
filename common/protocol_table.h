// The storage types that a drive can be of, and what is known of each without its connector.
#pragma once

#include <span>
#include <string_view>

struct ProtocolRow {
  // Where the drive wizard offers it.
  enum class Group { kCommon, kCloud, kOther, kNowhere };

  enum Trait : unsigned {
    kWritesInPlace = 1,  // An upload empties the old copy first, so a broken one spoils it.
    kAllowsTwins = 2,    // A folder can hold several items of one name.
    kShowsDisk = 4,      // It shows a server's disk as `ls` does, with rounded times.
    kSpeaksFtp = 8,      // A line break in a name would end the command.
    kOneUseTokens = 16,  // Renewing a sign-in voids it for every other drive that shares it.
    kFollowsLinks = 32,  // It lists a link to a folder as that folder: see folder_link.h.
    // An upload replaces only the version that its record's `ctx` tells of, if that tells of any.
    kComparesVersions = 64,
    // Of its names: no control characters, 250 bytes each and 1,024 for the path in a container.
    kLimitsNames = 128,
    kMisstatesSizes = 256,  // Of some files it tells a wrong size until they are read.
    // Its names have no control characters and none of "*:<>?\|, no blank at either end and no dot
    // at the last.
    kWindowsNames = 512,
  };
  bool Is(Trait trait) const { return traits & trait; }

  const char* type = "";
  // Its library is "lib<module>*.dylib". Not every module is shipped, and the library itself has
  // the last word on what it serves.
  const char* module = "";
  const char* name = "";  // Of the product; empty for a type that nobody can choose.
  Group group = Group::kNowhere;
  unsigned traits = 0;
  const char* picture = "";  // The type whose picture it has; empty for its own.
};

// The wizard's types come first, each group by name.
std::span<const ProtocolRow> ProtocolTable();

// A row without texts for an unknown type. Of several, joined by ";" as a connector names its own,
// the first counts: they have the same traits.
const ProtocolRow& FindProtocol(std::string_view type);

// How many sessions an FTP or SFTP drive may open, unless its option "max_sessions" tells.
inline constexpr int kDefaultSessions = 5;

// Empty for an unknown type.
inline std::string_view ModuleOfProtocol(std::string_view type) {
  return FindProtocol(type).module;
}
