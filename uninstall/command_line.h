// Which product is to go. What can't be settled is thrown as Stop.
#pragma once

#include <functional>
#include <iosfwd>
#include <optional>
#include <string>
#include <vector>

#include "uninstall/product.h"

namespace uninstall {

// The name that --product gives; empty without the option.
std::string parseArgs(const std::vector<std::string>& arguments);

// A disk image is named like its product: "Tessara 4.0.95".
std::optional<Product> productFromDir(const std::string& folder);
std::string productNames(const std::vector<Product>& products);

struct Choice {
  Product product;
  bool needs_confirmation = false;
};

// By `name`, else by the folder of the executable, else the only one that is installed.
Choice resolveProduct(const std::string& folder, const std::string& name,
                      const std::function<bool(const std::string&)>& exists);

// Returns when the user has typed the product's name.
void confirmProduct(std::istream& in, std::ostream& out, const Product& product);

}  // namespace uninstall
