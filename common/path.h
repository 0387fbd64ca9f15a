// Helpers for paths and path-like ids. None of them touches the disk.
#pragma once

#include <climits>
#include <optional>
#include <string>
#include <string_view>

// Without leading or trailing "/" and "\". A text of nothing but these comes back unchanged.
std::string remove_head_slashes(std::string_view text);
std::string remove_tail_slashes(std::string_view text);
std::string remove_duplicated_slashes(std::string_view text);

// "/box/a/b" gives "box" and "a/b". An empty path leaves both untouched.
void split_container_name(std::string_view path, std::string& container, std::string& rest);

// What follows the last "/", or the whole text.
std::string get_file_name(std::string_view path);

// What precedes the last "/": "/a/b" gives "/a", "/a" gives "/", "a" gives "".
std::string ParentPath(std::string_view path);

// `folder`, "/" unless it ends in one already, and `name`.
std::string JoinPath(std::string_view folder, std::string_view name);

// What follows the folder `root` in `path`: "/b" for "/a" and "/a/b", "" for "/a" itself, nothing
// for
// "/ab". The roots "" and "/" hold every path.
std::optional<std::string> PathBelow(std::string_view root, std::string_view path);

// Whether `name` can be one component of a path: not empty, ".", "..", and without "/".
bool IsPlainName(std::string_view name);

// A name from a server as one component of a local path. Most come back as they are. Otherwise "_"
// stands for each "/" and NUL and for the dots of "." and "..", and a name longer than the disk or
// the caller has room for is cut before its extension.
std::string CleanLocalName(std::string_view name, size_t room = NAME_MAX);

// By the extension; "application/octet-stream" for an unknown one.
std::string get_mime_type_from_ext(std::string_view name);

// Wildcard match by UTF-8 characters: '*' is any run and '?' one character; '<' is any run up to
// the last dot, '>' one character or none at a dot or the end, '"' a dot or the end.
bool IsNameInExpressionA(std::string_view pattern, std::string_view name, bool ignore_case);
