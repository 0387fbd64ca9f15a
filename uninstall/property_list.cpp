#include "uninstall/property_list.h"

#include <vector>

#include "common/text.h"

namespace uninstall {
namespace {

// The start of an element when `text` is absent, else character data inside it.
struct Token {
  std::string element;
  std::optional<std::string> text;
};

std::string Unescaped(std::string text) {
  for (const auto& [entity, character] :
       {std::pair{"&lt;", "<"}, {"&gt;", ">"}, {"&quot;", "\""}, {"&apos;", "'"}, {"&amp;", "&"}}) {
    replace_all(text, entity, character);
  }
  return text;
}

std::vector<Token> Tokens(std::string_view xml) {
  constexpr std::string_view kData = "<![CDATA[";
  std::vector<Token> tokens;
  std::string element;
  for (size_t open; (open = xml.find('<')) != xml.npos;) {
    if (open > 0) tokens.push_back({element, Trimmed(Unescaped(std::string(xml.substr(0, open))))});
    xml.remove_prefix(open);
    const std::string_view ending = xml.starts_with("<!--")  ? "-->"
                                    : xml.starts_with(kData) ? "]]>"
                                                             : ">";
    const size_t close = xml.find(ending);
    if (close == xml.npos) break;
    const std::string_view tag = xml.substr(0, close);
    xml.remove_prefix(close + ending.size());

    if (tag.starts_with(kData)) {
      tokens.push_back({element, Trimmed(tag.substr(kData.size()))});
    } else if (!tag.starts_with("<!") && !tag.starts_with("<?")) {
      element = tag.substr(1, tag.find_first_of(" \t\r\n/") - 1);  // Empty for an end tag.
      tokens.push_back({element});
      if (tag.ends_with('/')) element.clear();
    }
  }
  return tokens;
}

}  // namespace

std::optional<std::string> programArgumentsFirst(std::string_view xml) {
  bool after_key = false, in_array = false;
  for (const auto& [element, text] : Tokens(xml)) {
    if (element == "key" && text) after_key = *text == "ProgramArguments";
    if (element == "array" && !text && after_key) in_array = true;
    if (element == "string" && text && in_array) return text;
  }
  return std::nullopt;
}

std::optional<std::string> StringOfKey(std::string_view xml, std::string_view key) {
  bool after_key = false;
  for (const auto& [element, text] : Tokens(xml)) {
    if (element == "key" && text) after_key = *text == key;
    if (element == "string" && text && after_key) return text;
  }
  return std::nullopt;
}

}  // namespace uninstall
