#include "uninstall/product.h"

namespace uninstall {
namespace {

// The program of a bundle inside the bundle.
std::string Nested(const std::string& folder, const std::string& name,
                   const char* ending = ".app") {
  return folder + "/" + name + ending + "/Contents/MacOS/" + name;
}

}  // namespace

const std::array<Product, 2>& Products() {
  static const std::array<Product, 2> products = {
      Product{"Tessara", "Tessara3", "Tessara", "Tessara3", "com.orvel.tessara.fsextension"},
      Product{"Pavonix", "Pavonix", "Quillon", "Pavonix", "com.orvel.pavonix.fsextension"}};
  return products;
}

std::vector<std::string> processPaths(const Product& product, const std::string& uiExec) {
  const std::string& app = product.App;
  std::vector<std::string> paths = {
      "Helpers/launcher",  // First, since it starts the others again.
      Nested("Helpers", "tsagent"),
      Nested("Helpers", "ts3svc"),
      "Helpers/tsagent",
      "Helpers/ts3svc",
      "Helpers/ts3server",
      "Helpers/tsfsext",
      "Helpers/" + app + "_helper",
      Nested("Helpers", app + "_helper"),
      Nested("Helpers", "tessara_helper"),
      Nested("Helpers", "ovcrashreporter"),
      Nested("Helpers", "ovcrashsender"),
      Nested("Frameworks", "tsagent"),
      "MacOS/ts3svc",
      Nested("Resources", "crash_reporter"),
      Nested("Resources", "crash_sender"),
      Nested("Resources", "ovcrashreporter"),
      Nested("Resources", "ovcrashsender"),
      Nested("PlugIns", app + "FinderSync", ".appex"),
      Nested("PlugIns", "FinderSync", ".appex"),
      Nested("PlugIns", app + "FSExtension", ".appex"),
      Nested("Helpers/" + app + "FSHost.app/Contents/PlugIns", app + "FSExtension", ".appex"),
      "MacOS/" + app};
  if (uiExec != app) paths.push_back("MacOS/" + uiExec);
  for (std::string& path : paths) path = product.path() + "/Contents/" + path;
  return paths;
}

std::vector<std::string> firewallRulesToRemove(const Product& product, const std::string& uiExec) {
  std::vector<std::string> programs = {Nested("Helpers", "ts3svc"), Nested("Helpers", "tsagent"),
                                       "MacOS/" + product.App, "Helpers/ts3svc",
                                       Nested("Helpers", "ovcrashsender")};
  if (uiExec != product.App) programs.push_back("MacOS/" + uiExec);
  if (product.IsTessara() && uiExec != "Tessara3") programs.push_back("MacOS/Tessara3");

  const std::string bundle = product.path();
  std::vector<std::string> rules;
  for (const std::string& prefix : {bundle, "/" + bundle, "//" + product.App + ".app"}) {
    for (const std::string& program : programs) rules.push_back(prefix + "/Contents/" + program);
  }
  rules.insert(rules.end(), {bundle, bundle + "/Contents/Helpers/ts3svc.app",
                             bundle + "/Contents/Helpers/tsagent.app"});
  return rules;
}

std::vector<std::string> finderSyncIdentifiers(const Product& product) {
  if (!product.IsTessara()) return {"com.orvel." + product.App + ".FinderSync.FinderExtension"};
  return {"com.orvel.TessaraFinderSync", "com.orvel.Tessara.TessaraFinderSync",
          "com.orvel.Tessara3.TessaraFinderSync", "com.orvel.Tessara.FinderSync.FinderExtension",
          "com.orvel.Tessara3.FinderSync.FinderExtension"};
}

std::vector<std::string> launchAgentFiles(const Product& product) {
  std::vector<std::string> files;
  for (const char* name : {"tsagent", "ts3svc", "crash_reporter", "crash_sender", "ovcrashreporter",
                           "ovcrashsender", "launcher"}) {
    files.push_back("/Library/LaunchAgents/" + product.Label(name) + ".plist");
  }
  return files;
}

std::vector<std::string> launchDaemonFiles(const Product& product) {
  std::vector<std::string> files = {product.Label("mountpoint"), product.Label("kextload")};
  if (product.App != product.SDK) files.push_back("com.orvel." + product.App + ".kextload");
  for (std::string& file : files) file = "/Library/LaunchDaemons/" + file + ".plist";
  return files;
}

std::vector<std::string> preferenceDomains(const Product& product) {
  std::vector<std::string> domains = {"com.orvel." + product.App,
                                      "com.orvel." + product.App + ".dev"};
  if (product.SDK != product.App) domains.push_back("com.orvel." + product.SDK);
  domains.push_back("com.orvel-inc." + product.SDK);
  return domains;
}

}  // namespace uninstall
