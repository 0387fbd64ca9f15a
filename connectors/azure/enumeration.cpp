#include "connectors/azure/enumeration.h"

#include <libxml/parser.h>

#include <memory>

#include "common/http/curl_impl.h"
#include "common/rfc3339.h"
#include "common/text.h"

namespace AZUREBLOB {
namespace {

std::string_view View(const xmlChar* text) { return OrEmpty(reinterpret_cast<const char*>(text)); }

// In any capitals: metadata keep those of who wrote them. Null for a null `parent` too.
xmlNode* Child(xmlNode* parent, std::string_view name) {
  xmlNode* child = xmlFirstElementChild(parent);
  while (child && !EqualsIgnoreCase(View(child->name), name)) child = xmlNextElementSibling(child);
  return child;
}

std::string Text(xmlNode* parent, std::string_view name) {
  const xmlNode* element = Child(parent, name);
  std::string text;
  for (const xmlNode* node = element ? element->children : nullptr; node; node = node->next) {
    if (node->type == XML_TEXT_NODE) text += View(node->content);
  }
  return text;
}

// A name with characters that XML can't hold comes percent-encoded, and says so.
std::string Name(xmlNode* element) {
  const std::string name = Text(element, "Name");
  const std::unique_ptr<xmlChar, decltype(xmlFree)> encoded(
      xmlGetProp(Child(element, "Name"), BAD_CAST "Encoded"), xmlFree);
  return View(encoded.get()) == "true" ? CURLImpl::Unescape(name) : name;
}

Entry ReadEntry(xmlNode* element) {
  xmlNode* const properties = Child(element, "Properties");
  const long long size = ParseInteger(Text(properties, "Content-Length")).value_or(0);
  const bool stub = size == 0 && Text(Child(element, "Metadata"), "hdi_isfolder") == "true";
  return {.name = Name(element),
          .folder = stub || (View(element->name) != "Blob" && View(element->name) != "File"),
          .size = size,
          .created = convert_last_modified_to_rfc3339(Text(properties, "Creation-Time")),
          .modified = convert_last_modified_to_rfc3339(Text(properties, "Last-Modified"))};
}

}  // namespace

std::optional<Enumeration> ParseEnumeration(std::string_view xml) {
  [[maybe_unused]] static const bool initialised = (xmlInitParser(), true);
  constexpr int kOptions =
      XML_PARSE_NONET | XML_PARSE_NOCDATA | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
      xmlReadMemory(xml.data(), static_cast<int>(xml.size()), nullptr, nullptr, kOptions),
      xmlFreeDoc);
  xmlNode* const root = xmlDocGetRootElement(document.get());
  if (!root || View(root->name) != "EnumerationResults") return std::nullopt;

  Enumeration page = {.next_marker = Text(root, "NextMarker")};
  for (const char* list : {"Containers", "Shares", "Blobs", "Entries"}) {
    for (xmlNode* element = xmlFirstElementChild(Child(root, list)); element;
         element = xmlNextElementSibling(element)) {
      if (Entry entry = ReadEntry(element); !entry.name.empty()) {
        page.entries.push_back(std::move(entry));
      }
    }
  }
  return page;
}

}  // namespace AZUREBLOB
