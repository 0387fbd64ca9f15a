// The listings that only FTP has. Lines come without their line end; one that describes no item of
// the folder gives nothing.
#pragma once

#include <optional>
#include <string_view>

#include "connectors/ftpcore/listing_line.h"

namespace _FTP {

// "type=file;size=12;modify=20260105123000; notes.txt" (RFC 3659). The listed folder itself is ".".
std::optional<ListedItem> ParseMlsdLine(std::string_view line);

// "  size          date       time       name"
bool IsVxWorksHeader(std::string_view line);

// "     512    JAN-05-2026  12:30:00   logs       <DIR>"
std::optional<ListedItem> ParseVxWorksLine(std::string_view line);

// Whether a line that could not be read is an item all the same, and not "total 12" or the like.
// Beside lines that could be read it may be any summary, unless it begins as UNIX describes items.
bool IsUnreadItem(std::string_view line, bool others_are_read);

}  // namespace _FTP
