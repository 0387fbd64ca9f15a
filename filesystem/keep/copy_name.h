// The names of the copies in the keep folder.
#pragma once

#include <functional>
#include <string>

namespace tskeep {

// The drive's `path` as a relative path on the local disk. A name that is too long for the disk is
// cut, at a whole letter and before its extension. Empty for the root and for a path with "..".
std::string LocalNameOf(const std::string& path);

// `wanted`, else "a (2).txt" up to "a (999).txt" beside it; empty when all are taken.
std::string FirstFreeName(const std::string& wanted,
                          const std::function<bool(const std::string&)>& is_taken);

}  // namespace tskeep
