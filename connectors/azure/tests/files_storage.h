#pragma once

#include "connectors/azure/tests/fake_azure_files.h"
#include "connectors/azure/tests/sign_in.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/endpoints_file.h"

namespace test {

struct AzureFilesStorage : fake::FakeStorage<fake::AzureFiles> {
  AzureFilesStorage() : FakeStorage("azurefile", "azure_file_storage") {
    fake::PublishEndpoint("azure_file", service().url() + "/");
  }

  DriveSpec Drive() override {
    DriveSpec drive = FakeStorage::Drive();
    drive.sign_in = AzureSignIn("tess", Secret());
    return drive;
  }
  std::string WrongSignIn() override { return AzureSignIn("tess", "d3Jvbmc="); }
  std::string Secret() override { return fake::AzureFiles::kKey; }
  std::vector<std::string> WritableFolder() override { return {"share"}; }
};

}  // namespace test
