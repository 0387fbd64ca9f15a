#pragma once

#include <gtest/gtest.h>

#include <string>

#include "common/json_of.h"
#include "connectors/tests/fake/endpoints_file.h"
#include "connectors/tests/server_storage.h"

namespace test {

inline constexpr char kSwiftUser[] = "peer:peer";

// `origin` is the scheme, host and port of the server, or of what stands in front of it.
inline DriveSpec SwiftDrive(const std::string& origin, const std::string& key = kServerPassword) {
  const JsonObject sign_in =
      JsonOf({{"url", origin + "/auth/v1.0"}, {"user", kSwiftUser}, {"api_key", key}});
  return {.library = "swift",
          .type = "swift",
          .sign_in = FormValues(sign_in.ToText()),
          .options = FormValues(R"({"process_subdir":true})")};
}

// An account with one container.
class SwiftStorage : public ServerStorage {
 public:
  SwiftStorage() : ServerStorage(ServerKind::kSwift, {}) {
    Connection connection(SwiftDrive(server_.Url("http")));
    EXPECT_EQ(connection.Connect(), AERROR::SUCCESS);
    connection.MakeFolder(connection.Root(), kContainer);
  }

  DriveSpec Drive() override { return DriveWith(kServerPassword); }
  std::string WrongSignIn() override { return DriveWith("wrong").sign_in; }
  std::vector<std::string> WritableFolder() override { return {kContainer}; }

 private:
  static constexpr char kContainer[] = "files";

  virtual DriveSpec DriveWith(const std::string& key) {
    return SwiftDrive(server_.Url("http"), key);
  }
};

class UcloudBizStorage : public SwiftStorage {
 public:
  UcloudBizStorage() { fake::PublishEndpoint("ucloudbiz", server_.Url("http")); }

 private:
  // Nobody listens at the address in the sign-in text, which this plug-in must ignore.
  DriveSpec DriveWith(const std::string& key) override {
    DriveSpec drive = SwiftDrive("http://127.0.0.1:1", key);
    drive.library = drive.type = "ucloudbiz";
    return drive;
  }
};

}  // namespace test
