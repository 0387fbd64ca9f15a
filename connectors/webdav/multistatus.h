// The XML in which a WebDAV server tells of several items at once.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace WEBDAV {

// One "response" element.
struct nodeinfo {
  std::string href;  // As sent: percent-encoded, a path or a whole URL.
  int status = 0;    // Of the item as a whole; 0 where it comes with properties instead.
  bool folder = false;
  long long size = -1;       // -1 when not reported, as of content that is made on demand.
  std::string mtime, ctime;  // RFC 3339; empty when not reported.
  std::string tag;           // Of the content's version; the same.
};

struct Quota {
  long long available = 0;
  long long used = 0;
};

struct Multistatus {
  bool well_formed = false;
  std::vector<nodeinfo> nodes;  // None unless the root element is "multistatus".
  std::optional<Quota> quota;   // From the first set of properties that the server could give.
};

// Reads a document as it arrives and builds no tree, so a large listing is parsed by the time its
// last byte is there. Elements count by their local names. No entity or outside file is loaded.
class MultistatusParser {
 public:
  MultistatusParser();
  ~MultistatusParser();

  void Feed(std::string_view bytes);
  Multistatus Finish();  // Once. Of a document that is not well-formed nothing is reported.

 private:
  class Reader;
  const std::unique_ptr<Reader> reader_;
};

}  // namespace WEBDAV
