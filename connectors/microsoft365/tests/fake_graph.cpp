#include "connectors/microsoft365/tests/fake_graph.h"

namespace fake {
namespace {

constexpr char kHost[] = "tenant.example";
constexpr std::time_t kLongestSubscription = 42'300 * 60;
constexpr char kUsageReport[] =
    "\xEF\xBB\xBFReport Refresh Date,Site Id,Site URL,Owner Display Name,Is Deleted,"
    "Last Activity Date,File Count,Active File Count,Page View Count,Visited Page Count,"
    "Storage Used (Byte),Storage Allocated (Byte),Root Web Template,Owner Principal Name,"
    "Report Period\r\n"
    "2024-03-10,1,,Tess,False,2024-03-09,4,2,0,0,500,1000,Group,tess@tenant.example,7\r\n"
    "2024-03-10,2,,\"Doe, Jane\",False,,4,2,0,0,600,1000,Group,jane@tenant.example,7\r\n"
    "2024-03-10,3,,Tom,False,,4,2,0,0,700,1000,Group,tom@tenant.example,7\r\n";

struct Site {
  std::string path;
  bool found_by_search;
  std::vector<std::pair<std::string, std::string>> libraries;  // name and drive; the default first

  std::string name() const { return SplitPath(path).second; }
  std::string id() const { return std::string(kHost) + ",collection," + name(); }
};

const std::vector<Site>& Sites() {
  static const std::vector<Site> sites = {
      {"sites/team", true, {{"Documents", Graph::kMain}, {"Archive", Graph::kArchive}}},
      {"sites/team/sub", true, {}},
      {"teams/hr", false, {{"People", Graph::kPeople}}}};
  return sites;
}

const Site& NeedSite(const std::string& id_or_path) {
  for (const Site& site : Sites()) {
    if (id_or_path == site.id() || id_or_path == site.path) return site;
  }
  throw Response::Json(Object({{"error", Object({{"code", "itemNotFound"}})}}), 404);
}

Value DescribeSite(const Site& site) {
  Value json = Object({{"id", site.id()},
                       {"name", site.name()},
                       {"webUrl", std::string("https://") + kHost + "/" + site.path}});
  return json;
}

std::string MainDrive(const Request&) { return Drives::kMain; }
std::string NamedDrive(const Request& request) { return request.args[0]; }

}  // namespace

Graph::Graph(std::string drive_type) : Drives(std::move(drive_type)) {
  Route("GET", "/v1.0/me", [](const Request&) {
    return Response::Json(Object({{"displayName", "Tess"}}));
  });
  Route("GET", "/v1.0/me/drive/sharedWithMe", this, &Graph::SharedWithMe);
  RouteDrive("/v1.0/me/drive", MainDrive);
  RouteDrive("/v1.0/drives/{}", NamedDrive);
  RouteSites();
  RouteSubscriptions();
  RouteOlderApi();
}

void Graph::Share(const std::string& drive_id, const std::string& path) {
  const auto lock = tree().Lock();
  shared_.emplace_back(drive_id, drive(drive_id).IdOf(path));
}

std::map<std::string, Value> Graph::subscriptions() const {
  const auto lock = tree().Lock();
  return subscriptions_;
}

std::string Graph::Renew(const std::string& sign_in) const {
  const auto lock = tree().Lock();
  const Value asked = Parse(sign_in);
  const auto number = [](const std::string& token) {
    return token.starts_with("refresh-") ? std::stoi(token.substr(token.find('-') + 1)) : -1;
  };
  if (number(asked["results"]["refresh_token"].asString()) < number(refresh_token()) - 1) return "";
  Value renewed = Parse(SignInText());
  renewed["results"]["access_token"] = access_token() + asked["args"]["resource"].asString();
  return ToText(renewed);
}

bool Graph::IsAuthorized(const Request& request) const {
  const std::string server = request.path.starts_with("/my/") ? resource() : "";
  return request.Header("Authorization") == "Bearer " + access_token() + server;
}

void Graph::RouteSites() {
  for (const char* library : {kArchive, kPeople}) drive(library);
  Route("GET", "/v1.0/reports/getSharePointSiteUsageDetail(period='D7')",
        [](const Request& request) { return Response::Redirect(request.origin + "/report.csv"); });
  OpenRoute("GET", "/report.csv", [](const Request&) { return Response{200, {}, kUsageReport}; });
  Route("GET", "/v1.0/sites/root", [](const Request&) {
    return Response::Json(Object({{"webUrl", std::string("https://") + kHost}}));
  });
  Route("GET", std::string("/v1.0/sites/") + kHost + ":/{*}", [](const Request& request) {
    return Response::Json(DescribeSite(NeedSite(request.args[0])));
  });
  const auto search = [this](const Request& request) {
    std::vector<Value> all;
    for (const Site& site : Sites()) {
      const bool fits = request.args.empty()
                            ? site.found_by_search
                            : site.path.starts_with(NeedSite(request.args[0]).path + "/");
      if (fits) all.push_back(DescribeSite(site));
    }
    return PageOfValues(request, all);
  };
  Route("GET", "/v1.0/sites", search);
  Route("GET", "/v1.0/sites/{}/sites", search);
  Route("GET", "/v1.0/sites/{}/drives", [this](const Request& request) {
    std::vector<Value> all;
    for (const auto& [name, id] : NeedSite(request.args[0]).libraries) {
      all.emplace_back(DescribeDrive(id))["name"] = name;
    }
    return PageOfValues(request, all);
  });
  RouteDrive("/v1.0/sites/{}/drives/{}", [](const Request& request) { return request.args[1]; });
  RouteDrive("/v1.0/sites/{}/drive", [](const Request& request) {
    const Site& site = NeedSite(request.args[0]);
    return site.libraries.empty() ? "none" : site.libraries[0].second;
  });
}

void Graph::RouteSubscriptions() {
  Route("POST", "/v1.0/subscriptions", [this](const Request& request) {
    const Value wish = request.BodyJson();
    if (wish["notificationUrl"].asString().empty() || wish["changeType"] != "updated") {
      return Error(400, "invalidRequest");
    }
    return Subscribe(tree().NewId(), wish, 201);
  });
  Route("", "/v1.0/subscriptions/{}", [this](const Request& request) {
    const auto found = subscriptions_.find(request.args[0]);
    if (found == subscriptions_.end()) return Error(404, "resourceNotFound");
    if (request.method == "DELETE") {
      subscriptions_.erase(found);
      return Response{204};
    }
    Value renewed = found->second;
    renewed["expirationDateTime"] = request.BodyJson()["expirationDateTime"];
    return Subscribe(found->first, renewed, 200);
  });
}

Response Graph::Subscribe(const std::string& id, Value subscription, int status) {
  const std::time_t left =
      ParseIsoTime(subscription["expirationDateTime"].asString()) - std::time(nullptr);
  if (left <= 0 || left > kLongestSubscription) return Error(400, "invalidRequest");
  subscription["id"] = id;
  return Response::Json(subscriptions_[id] = subscription, status);
}

void Graph::RouteOlderApi() {
  RouteDrive("/v1.0/drive", MainDrive);
  RouteDrive("/my/_api/v2.0/drive", MainDrive);
  RouteDrive("/my/_api/v2.0/drives/{}", NamedDrive);
  Route("POST", "/discovery/v2.0/me/services", [this](const Request&) {
    const auto service = [this](const char* capability, const std::string& version) {
      return Object({{"capability", capability},
                     {"serviceApiVersion", version},
                     {"serviceResourceId", resource()},
                     {"serviceEndpointUri", resource() + "_api/" + version}});
    };
    return Response::Json(
        Object({{"value", Array({service("MyFiles", "v2.0"), service("MyFiles", "v1.0"),
                                 service("RootSite", "v5.0")})}}));
  });
}

Response Graph::SharedWithMe(const Request& request) {
  std::vector<Value> all;
  for (const auto& [drive_id, id] : shared_) {
    const Value item = Describe(drive_id, drive(drive_id).Get(id).value());
    all.push_back(Object({{"id", "shortcut-" + id}, {"remoteItem", item}}));
  }
  return PageOfValues(request, all);
}

}  // namespace fake
