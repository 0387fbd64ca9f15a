#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace AZUREBLOB {

// A container, share, blob, prefix, directory or file.
struct Entry {
  std::string name;     // of a blob or prefix: its whole name inside the container
  bool folder = false;  // anything but a file; also a stub
  long long size = 0;
  std::string created;  // RFC 3339; empty when the service does not tell
  std::string modified;
};

// One page of any listing of the Blob and the Files service, which all have the same shape.
struct Enumeration {
  std::vector<Entry> entries;
  std::string next_marker;  // empty on the last page
};

// Nothing when the text is no "EnumerationResults" document.
std::optional<Enumeration> ParseEnumeration(std::string_view xml);

}  // namespace AZUREBLOB
