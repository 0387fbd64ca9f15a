// Folders in places where other users may write too. They can swap what lies there for a link, or
// for a folder of their own: such a folder is opened once, and all in it is reached through that.
//
// Some disks keep no owners, such as one with NTFS that is mounted without "uid=". All that they
// show as root's passes for this user's: nobody can tell whose it is.
#pragma once

#include <string>

#include "platform/unique_fd.h"

namespace platform {

// Empty for a link, for another user's folder, and where a disk is mounted.
UniqueFd OpenOwnFolder(const std::string& path);
// Takes one of root's, too.
UniqueFd OpenOwnOrRootsFolder(const std::string& path);

// Opens what lies `below` the folder `root`, to which no other user can have led the way: it passes
// no link that he has made. `root` is taken as it is. Only for PathOf.
UniqueFd OpenBelow(const std::string& root, const std::string& below);

// Leads to it for as long as the descriptor is open.
std::string PathOf(const UniqueFd& folder);

// Whether it is a file of this user's, and no link.
bool IsOwnFile(const std::string& path);

}  // namespace platform
