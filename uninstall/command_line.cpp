#include "uninstall/command_line.h"

#include <sstream>

#include "common/path.h"
#include "common/text.h"
#include "uninstall/stop.h"

namespace uninstall {
namespace {

// With nothing in it that a terminal would obey.
std::string Quoted(const std::string& text) {
  constexpr std::string_view kSpecial = "\"\\\a\b\f\n\r\t\v", kLetters = "\"\\abfnrtv";
  std::string quoted = "\"";
  for (const unsigned char c : text) {
    if (const size_t special = kSpecial.find(c); special != kSpecial.npos) {
      quoted += {'\\', kLetters[special]};
    } else {
      quoted += c < ' ' || c == 0x7f ? string_format("\\x%02x", c) : std::string(1, c);
    }
  }
  return quoted + '"';
}

std::optional<Product> ProductNamed(const std::string& name) {
  for (const Product& product : Products()) {
    if (EqualsIgnoreCase(product.App, name)) return product;
  }
  return std::nullopt;
}

}  // namespace

std::string parseArgs(const std::vector<std::string>& arguments) {
  constexpr std::string_view kJoined = "--product=";
  std::string name;
  for (size_t i = 0; i < arguments.size(); ++i) {
    if (arguments[i] == "--product") {
      name = ++i < arguments.size() ? arguments[i] : "";
    } else if (arguments[i].starts_with(kJoined)) {
      name = arguments[i].substr(kJoined.size());
    } else {
      throw Stop("Unknown option " + Quoted(arguments[i]) +
                 ". The only option is --product Tessara|Pavonix.");
    }
    if (name.empty())
      throw Stop("--product needs a value: --product Tessara or --product Pavonix.");
  }
  return name;
}

std::optional<Product> productFromDir(const std::string& folder) {
  std::string first_word;
  std::istringstream(get_file_name(remove_tail_slashes(folder))) >> first_word;
  return ProductNamed(first_word);
}

std::string productNames(const std::vector<Product>& products) {
  const char* const separator = products.size() == 2 ? " and " : ", ";
  std::string names;
  for (const Product& product : products) names += (names.empty() ? "" : separator) + product.App;
  return names;
}

Choice resolveProduct(const std::string& folder, const std::string& name,
                      const std::function<bool(const std::string&)>& exists) {
  if (const auto product = name.empty() ? productFromDir(folder) : ProductNamed(name)) {
    return {*product};
  }
  if (!name.empty()) {
    throw Stop("Unknown product " + Quoted(name) + ". Use --product Tessara or --product Pavonix.");
  }
  std::vector<Product> installed;
  for (const Product& product : Products()) {
    if (exists(product.path())) installed.push_back(product);
  }
  if (installed.empty()) throw Stop("Nothing to remove: neither Tessara nor Pavonix is installed.");
  if (installed.size() == 1) return {installed.front(), /*needs_confirmation=*/true};
  throw Stop("Cannot tell which product to remove -- " + productNames(installed) +
             " are installed. Run the uninstaller from inside its disk image, or pass --product "
             "Tessara or --product Pavonix.");
}

void confirmProduct(std::istream& in, std::ostream& out, const Product& product) {
  out << "Cannot tell which product this uninstaller belongs to -- it is not inside its disk "
         "image.\n"
      << product.App << " is the only one installed. Type " << product.App
      << " to remove it, or anything else to stop: " << std::flush;
  std::string line;
  const bool has_line_end = std::getline(in, line).good();
  if (EqualsIgnoreCase(trim(line), product.App)) return;
  throw Stop(!has_line_end && line.empty() ? "Stopped: nothing was typed."
                                           : "Stopped: that is not the product name.");
}

}  // namespace uninstall
