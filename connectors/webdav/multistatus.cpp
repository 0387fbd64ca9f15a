#include "connectors/webdav/multistatus.h"

#include <libxml/parser.h>

#include <cstdlib>
#include <new>
#include <utility>

#include "common/http/http_status.h"
#include "common/rfc3339.h"
#include "common/text.h"

namespace WEBDAV {
namespace {

enum class Element {
  kDocument,
  kMultistatus,
  kResponse,
  kPropstat,
  kProp,
  kResourceType,
  kCollection,
  kOther,
  // From here on, those whose text is the value.
  kHref,
  kResponseStatus,
  kPropstatStatus,
  kLastModified,
  kCreationDate,
  kContentLength,
  kTag,
  kQuotaAvailable,
  kQuotaUsed,
};

struct Nesting {
  Element parent;
  std::string_view name;
  Element child;
};

constexpr Nesting kGrammar[] = {
    {Element::kDocument, "multistatus", Element::kMultistatus},
    {Element::kMultistatus, "response", Element::kResponse},
    {Element::kResponse, "href", Element::kHref},
    {Element::kResponse, "status", Element::kResponseStatus},
    {Element::kResponse, "propstat", Element::kPropstat},
    {Element::kPropstat, "prop", Element::kProp},
    {Element::kPropstat, "status", Element::kPropstatStatus},
    {Element::kProp, "resourcetype", Element::kResourceType},
    {Element::kProp, "getlastmodified", Element::kLastModified},
    {Element::kProp, "creationdate", Element::kCreationDate},
    {Element::kProp, "getcontentlength", Element::kContentLength},
    {Element::kProp, "getetag", Element::kTag},
    {Element::kProp, "quota-available-bytes", Element::kQuotaAvailable},
    {Element::kProp, "quota-used-bytes", Element::kQuotaUsed},
    {Element::kResourceType, "collection", Element::kCollection},
};

Element Classify(Element parent, std::string_view name) {
  for (const Nesting& nesting : kGrammar) {
    if (nesting.parent == parent && EqualsIgnoreCase(nesting.name, name)) return nesting.child;
  }
  return Element::kOther;
}

// "HTTP/1.1 404 Not Found"
int StatusOf(const std::string& line) {
  const size_t blank = line.find(' ');
  return blank == line.npos ? 0 : std::atoi(line.c_str() + blank);
}

// An empty element stands for a property that the item lacks; an unreadable time is empty too.
void TakeTime(std::string value, std::string& time) {
  if (!value.empty()) time = std::move(value);
}

void TakeNumber(const std::string& value, long long& number) {
  if (!value.empty()) number = std::atoll(value.c_str());
}

}  // namespace

class MultistatusParser::Reader {
 public:
  Reader() {
    [[maybe_unused]] static const bool initialised = (xmlInitParser(), true);
    xmlSAXHandler events = {};
    events.initialized = XML_SAX2_MAGIC;
    events.startElementNs = [](void* self, const xmlChar* name, const xmlChar*, const xmlChar*, int,
                               const xmlChar**, int, int, const xmlChar**) {
      static_cast<Reader*>(self)->Open(reinterpret_cast<const char*>(name));
    };
    events.endElementNs = [](void* self, const xmlChar*, const xmlChar*, const xmlChar*) {
      static_cast<Reader*>(self)->Close();
    };
    events.characters = [](void* self, const xmlChar* text, int length) {
      static_cast<Reader*>(self)->AddText({reinterpret_cast<const char*>(text), size_t(length)});
    };
    events.serror = [](void*, xmlErrorPtr) {};  // Instead of printing it.
    parser_ = xmlCreatePushParserCtxt(&events, this, nullptr, 0, nullptr);
    if (!parser_) throw std::bad_alloc();
    xmlCtxtUseOptions(parser_, XML_PARSE_NONET);
  }

  ~Reader() {
    xmlFreeDoc(parser_->myDoc);  // Made for a document that declares entities.
    xmlFreeParserCtxt(parser_);
  }

  void Feed(std::string_view bytes) { xmlParseChunk(parser_, bytes.data(), bytes.size(), false); }

  Multistatus Finish() {
    xmlParseChunk(parser_, nullptr, 0, true);
    if (!parser_->wellFormed || open_.size() != 1) return {};
    result_.well_formed = true;
    return std::move(result_);
  }

 private:
  void Open(std::string_view name) {
    open_.push_back(Classify(open_.back(), name));
    text_.clear();
  }

  void AddText(std::string_view text) {
    if (open_.back() >= Element::kHref) text_ += text;
  }

  void Close() {
    const Element element = open_.back();
    open_.pop_back();
    if (element >= Element::kHref) {
      TakeValue(element, trim(text_));
    } else if (element == Element::kCollection) {
      node_.folder = true;
    } else if (element == Element::kPropstat) {
      if (!result_.quota && http::ClassOf(propstat_status_) == http::k2xx) result_.quota = quota_;
      propstat_status_ = 0;
    } else if (element == Element::kResponse) {
      if (!node_.href.empty()) result_.nodes.push_back(std::move(node_));
      node_ = {};
    }
  }

  void TakeValue(Element element, const std::string& value) {
    switch (element) {
      case Element::kHref:
        if (node_.href.empty()) node_.href = value;
        break;
      case Element::kResponseStatus:
        node_.status = StatusOf(value);
        break;
      case Element::kPropstatStatus:
        propstat_status_ = StatusOf(value);
        break;
      case Element::kLastModified:
        return TakeTime(convert_last_modified_to_rfc3339(value), node_.mtime);
      case Element::kCreationDate:
        return TakeTime(value.ends_with('Z') ? value : convert_last_modified_to_rfc3339(value),
                        node_.ctime);
      case Element::kContentLength:
        return TakeNumber(value, node_.size);
      case Element::kTag:
        node_.tag = value;
        break;
      case Element::kQuotaAvailable:
        return TakeNumber(value, quota_.available);
      case Element::kQuotaUsed:
        return TakeNumber(value, quota_.used);
      default:
        break;
    }
  }

  xmlParserCtxtPtr parser_ = nullptr;
  std::vector<Element> open_ = {Element::kDocument};
  std::string text_;
  nodeinfo node_;
  int propstat_status_ = 0;
  Quota quota_;
  Multistatus result_;
};

MultistatusParser::MultistatusParser() : reader_(std::make_unique<Reader>()) {}

MultistatusParser::~MultistatusParser() = default;

void MultistatusParser::Feed(std::string_view bytes) { reader_->Feed(bytes); }

Multistatus MultistatusParser::Finish() { return reader_->Finish(); }

}  // namespace WEBDAV
