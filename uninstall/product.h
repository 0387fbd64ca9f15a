// The maker's two products, which share one layout.
#pragma once

#include <array>
#include <string>
#include <vector>

namespace uninstall {

struct Product {
  std::string path() const { return "/Applications/" + App + ".app"; }
  // "com.orvel.<SDK>.<name>", by which launch items and helpers go.
  std::string Label(const std::string& name) const { return "com.orvel." + SDK + "." + name; }
  bool IsTessara() const { return App == "Tessara"; }

  std::string App;
  std::string SDK;
  std::string FuseMark;  // Two names of its marker in the shared FUSE package.
  std::string FuseMarkAlias;
  std::string FSExtID;
};

const std::array<Product, 2>& Products();

// `uiExec` is the name of the application's executable.
// All that may run from the bundle, in the order in which it is ended.
std::vector<std::string> processPaths(const Product& product, const std::string& uiExec);
// Every spelling under which a version of the product has been entered in the firewall.
std::vector<std::string> firewallRulesToRemove(const Product& product, const std::string& uiExec);

std::vector<std::string> finderSyncIdentifiers(const Product& product);
// The launch agents of this and of earlier versions; the launcher's is the last.
std::vector<std::string> launchAgentFiles(const Product& product);
std::vector<std::string> launchDaemonFiles(const Product& product);
std::vector<std::string> preferenceDomains(const Product& product);

}  // namespace uninstall
