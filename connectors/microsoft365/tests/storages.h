// The five plug-ins, each before a fake. Their writable folder is the root of the fake's own tree.
#pragma once

#include "connectors/microsoft365/tests/fake_graph.h"
#include "connectors/tests/fake/cloud_test.h"
#include "tests/system/service.h"

namespace test {

inline constexpr char kForbiddenInMicrosoft365[] = "\"*:<>?\\|";

class GraphStorage : public fake::FakeStorage<fake::Graph> {
 public:
  GraphStorage(const char* library, const char* type, const char* drive_type,
               std::vector<std::string> way_in = {})
      : FakeStorage(library, type, drive_type), way_in_(std::move(way_in)) {
    // The sign-in broker, without which the mount service cannot even sign the older plug-ins in.
    service().OpenRoute("POST", "/token/", [this](const fake::Request& request) {
      const fake::Value asked = request.BodyJson();
      const std::string renewed =
          service().Renew(fake::ToText(fake::Object({{"args", asked}, {"results", asked}})));
      return renewed.empty() ? fake::Response{400}
                             : fake::Response::Json(fake::Parse(renewed)["results"]);
    });
    SetSetting("AUTH", "URL", service().url());
  }

  DriveSpec Drive() override {
    DriveSpec drive = FakeStorage::Drive();
    drive.renew = [this](const std::string& sign_in) { return service().Renew(sign_in); };
    return drive;
  }
  std::vector<std::string> WritableFolder() override { return way_in_; }

 private:
  const std::vector<std::string> way_in_;
};

struct SharePointStorage : GraphStorage {
  SharePointStorage()
      : GraphStorage("sharepoint", "sharepoint", "documentLibrary",
                     {"Sites", "team", "Drives", "Documents"}) {}
};

struct OneDriveStorage : GraphStorage {
  OneDriveStorage() : GraphStorage("onedrive2", "onedrive_v2", "personal", {"My Drive"}) {}
};

struct OneDriveBusinessStorage : GraphStorage {
  OneDriveBusinessStorage()
      : GraphStorage("onedrivebiz2", "onedrivebiz_v2", "business", {"My Drive"}) {}
};

struct OlderOneDriveStorage : GraphStorage {
  OlderOneDriveStorage() : GraphStorage("onedrive", "onedrive", "personal") {}
};

struct OlderOneDriveBusinessStorage : GraphStorage {
  OlderOneDriveBusinessStorage() : GraphStorage("onedrivebiz", "onedrive4b", "business") {}
};

}  // namespace test
