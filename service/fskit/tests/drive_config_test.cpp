#include "service/fskit/drive_config.h"

#include <gmock/gmock.h>

#include "service/fskit/stale_mounts.h"

namespace {

TEST(DriveConfig, HoldsAllThatTheExtensionNeeds) {
  const JsonObject record(R"({"cmd": "connect", "type": "dav", "connect_info": {"values": 1},
    "option_info": {"values": 2}, "protocol_info": {"pid": "p", "drive_id": "3"},
    "mount_info": {"name": "Work", "remote_path": "/docs", "remote_root": "id", "read_only": true,
                   "sync_upload": 1, "as_hidden": true}})");
  const JsonObject expected(R"({"schema": 1, "protocol": "store_webdav", "type": "dav", "pid": "p",
    "root_path": "/docs", "remote_root": "id", "option_fields": {"values": 2},
    "credential": {"values": 1}, "volume_name": "Work", "read_only": true,
    "protocol_info": {"pid": "p", "drive_id": "3"},
    "oauth": {"auth_url": "a", "token_url": "t", "app": "App"},
    "mount_options": {"sync_upload": 1, "no_delayed_listing": false, "as_hidden": true,
      "prevent_office_temp": false, "prevent_hwp_temp": false, "allow_upload_tmp": false}})");
  EXPECT_EQ(BuildFSKitDriveConfig(record, "store_webdav", {"a", "t", "App"}).ToText(),
            expected.ToText());

  const JsonObject bare = BuildFSKitDriveConfig(JsonObject(R"({"mount_info": {}})"), "", {});
  EXPECT_EQ(bare.TextAt("root_path") + bare["option_fields"].ToText(), "/{}");
  EXPECT_FALSE(bare.HasObject("remote_root") || bare.HasObject("protocol_info"));
}

TEST(DriveConfig, PassesOnlyPlainSettingsOfALimitedSize) {
  EXPECT_THAT(FilterTsfsIniText("[a]\r\n\r\n; café\n\tb=1\nc=\x7f\nd=2"),
              testing::FieldsAre("[a]\n\n\tb=1\nd=2", 2, false));
  EXPECT_THAT(FilterTsfsIniText("a\nb\r"), testing::FieldsAre("a\n", 1, false));
  for (const size_t size : {kLongestTsfsIni, kLongestTsfsIni + 1}) {
    JsonObject config;
    const bool fits = size == kLongestTsfsIni;
    EXPECT_EQ(AddTsfsIniToDriveConfig(config, FilterTsfsIniText(std::string(size, 'x'))), fits);
    EXPECT_EQ(config.HasObject("tsfs_ini"), fits);
  }
}

TEST(StaleMounts, AreOnlyThoseMountedFromOurFolder) {
  const std::vector<platform::MountEntry> table = {
      {"/Volumes/a", "/home/App Support/fskit/1-_0.json", "tsfs"},
      {"/Volumes/b", "file:///home//App%20Support/fskit/2-_1.json", "tsfs"},
      {"/Volumes/c", "/home/App Support/fskit/3-_2.json", "tessara"},
      {"/Volumes/d", "/home/App Support/fskit2/4-_0.json", "tsfs"},
      {"/Volumes/e", "/100%41/fskit/5-_0.json", "tsfs"}};
  EXPECT_THAT(StaleFSKitMountsToUnmount(table, "/home//App Support/fskit/"),
              testing::ElementsAre("/Volumes/a", "/Volumes/b"));
  EXPECT_THAT(StaleFSKitMountsToUnmount(table, "/100%41/fskit"),
              testing::ElementsAre("/Volumes/e"));
  EXPECT_THAT(StaleFSKitMountsToUnmount(table, ""), testing::IsEmpty());
}

TEST(StaleMounts, OnlyAFolderDirectlyInVolumesHasAName) {
  EXPECT_EQ(MountPointBasename("/Volumes/My Drive//"), "My Drive");
  for (const char* path :
       {"/Volumes/", "/Volumes//", "/Volumes/..", "/Volumes/a/b", "/Volumes2/a"}) {
    EXPECT_EQ(MountPointBasename(path), std::nullopt) << path;
  }
}

}  // namespace
