// Ids that are paths; common/path.h has JoinPath, ParentPath and IsPlainName. Nothing is ever
// decoded: "a%20b" is a name like any other.
#pragma once

#include <string>
#include <string_view>

// The last name, also of a path that ends in "/".
std::string LeafName(std::string_view path);

// The name under which an item shows whose service allows "/" in it: with a letter like it.
std::string WithoutSlashes(std::string name);

// "/" and the percent-encoded name for each name of `path`; empty for the root.
std::string EncodePath(std::string_view path);
