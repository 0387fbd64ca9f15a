// The fixed pages to which the application sends a browser.
#include "common/json_of.h"
#include "standins/server/api/api.h"

namespace server {
namespace {

void AddPage(Api& api, const char* pattern, const std::string& text) {
  api.Open("GET", pattern, [text](Api&, const Request&) { return Response::Page(text); });
}

std::string Advice(const Api& api, const std::string& title, const std::string& command) {
  return title +
         "\n\nWhoever keeps this server (you, when it runs on your computer) types this in a" +
         "\nterminal:\n\n    " + api.settings.CommandLine(command, "YOUR-ADDRESS") + "\n";
}

Answer HelpTopics(Api&, const Request&) {
  return Response::Json(JsonOf({{"results", JsonObject::GetEmptyArray()}, {"next", JsonObject()}}));
}

}  // namespace

void AddPages(Api& api) {
  AddPage(api, "/accounts/signup/", Advice(api, "A new account", "add"));
  AddPage(api, "/accounts/tfa/",
          Advice(api, "This device must be approved; Tessara then goes on by itself.", "approve"));
  AddPage(
      api, "/plans_products/{}/cannot_login/",
      Advice(api, "Trouble signing in? Set a new password.", "password") +
          "\nAn account that Tessara itself has made at its first start is YOUR-LOGIN@localhost."
          "\nIt has no password until one is set in this way.\n");
  AddPage(api, "/auth_completed/", "Done. You can close this page and go back to Tessara.\n");
  AddPage(api, "/plans_products/{}/help/",
          "Tessara mounts remote storage as drives.\n\n"
          "README.md in its folder tells what it does, and ./run --help the commands.\n");
  AddPage(
      api, "/license/",
      "Open source licenses\n\nTessara uses the libraries that packages.txt in its folder lists."
      "\nThe license of each is in /usr/share/doc/PACKAGE/copyright.\n");
  api.Open("GET", "/api/v1/help_topics/{}/", HelpTopics);
}

}  // namespace server
