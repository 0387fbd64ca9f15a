#include "common/protocol_table.h"

#include <algorithm>

namespace {

using enum ProtocolRow::Group;
using enum ProtocolRow::Trait;

constexpr unsigned kSftp = kWritesInPlace | kShowsDisk | kFollowsLinks;
constexpr unsigned kFtp = kSftp | kSpeaksFtp;

constexpr unsigned kMicrosoft = kMisstatesSizes | kWindowsNames;

// A library that is installed separately.
constexpr const char* kBridge = "rclone_bridge";

// What else a new connector needs stands in connectors/README.md.
constexpr ProtocolRow kTable[] = {
    {"box", "store_box", "Box", kCommon, kOneUseTokens},
    {"dropbox", "store_dropbox", "Dropbox", kCommon},
    {"ftp", "store_ftp", "FTP", kCommon, kFtp},
    {"gdrive", "store_gdrive", "Google Drive", kCommon, kAllowsTwins},
    {"onedrive_v2", "store_onedrive2", "OneDrive", kCommon, kMicrosoft},
    {"s3", "store_s3", "S3", kCommon},
    {"sftp", "store_sftp", "SFTP", kCommon, kSftp},
    {"sharepoint", "store_sharepoint", "SharePoint", kCommon, kMicrosoft},
    {"dav", "store_webdav", "WebDAV", kCommon, kComparesVersions},
    {"alibaba", "store_alibaba", "Alibaba Cloud", kCloud},
    {"azure_blob_storage", "store_azureblob", "Azure Blob Storage", kCloud},
    {"azure_file_storage", "store_azurefile", "Azure File Storage", kCloud, kWritesInPlace},
    {"backblazeb2", "store_b2", "Backblaze B2", kCloud, kLimitsNames},
    {"dropboxbiz", "store_dropboxbiz", "Dropbox for Business", kCloud},
    {"google_cloud_storage", "store_gcs", "Google Cloud Storage", kCloud},
    {"google_photo", "store_gphotos", "Google Photos", kCloud, kAllowsTwins},
    {"localdisk", "store_localdisk", "Local Disk", kCloud, kFollowsLinks},
    {"meganz", "store_mega", "Mega", kCloud},
    {"onedrivebiz_v2", "store_onedrivebiz2", "OneDrive for Business", kCloud, kMicrosoft},
    {"pcloud", "store_pcloud", "pCloud", kCloud},
    {"swift", "store_swift", "Swift", kCloud},
    {"tencent_cloud", "store_tencent", "Tencent Cloud", kCloud},
    {"ucloudbiz", "store_ucloudbiz", "ucloud biz", kCloud},
    {"yandex", "store_yandex", "Yandex", kCloud},
    {"drime", kBridge, "Drime", kOther},
    {"filen", kBridge, "Filen", kOther},
    {"filescom", kBridge, "Files.com", kOther},
    {"imagekit", kBridge, "ImageKit", kOther},
    {"koofr", kBridge, "Koofr", kOther},
    {"opendrive", kBridge, "OpenDrive", kOther},
    {"pikpak", kBridge, "PikPak", kOther},
    {"protondrive", kBridge, "Proton Drive", kOther},
    {"shade", kBridge, "Shade", kOther},
    {"storj", kBridge, "Storj", kOther},
    {"ulozto", kBridge, "Uloz.to", kOther},
    {"ad_ftps", "store_ftp", "", kNowhere, kFtp, "ftp"},
    {"amazon_cloud_drive", "amazon_cloud_drive"},
    {"ftps", "store_ftp", "", kNowhere, kFtp, "ftp"},
    {"hubic", "hubic"},
    {"onedrive", "store_onedrive", "OneDrive", kNowhere, kMicrosoft},
    {"onedrive4b", "store_onedrivebiz", "OneDrive for Business", kNowhere, kMicrosoft},
    {"skydrive", "store_onedrive", "", kNowhere, kMicrosoft},
    {"videobox", "videobox"},
    {"cloudinary", kBridge, "Cloudinary"},
    {"fichier", kBridge, "1Fichier"},
    {"filefabric", kBridge, "Enterprise File Fabric"},
    {"hdfs", kBridge, "Hadoop HDFS"},
    {"iclouddrive", kBridge, "iCloud Drive"},
    {"internetarchive", kBridge, "Internet Archive"},
    {"jottacloud", kBridge},
    {"linkbox", kBridge, "Linkbox"},
    {"netstorage", kBridge, "Akamai NetStorage"},
    {"oracleobjectstorage", kBridge, "Oracle Object Storage"},
    {"pixeldrain", kBridge, "Pixeldrain"},
    {"premiumize", kBridge},
    {"qingstor", kBridge, "QingStor"},
    {"quatrix", kBridge, "Quatrix"},
    {"seafile", kBridge, "Seafile"},
    {"sia", kBridge, "Sia"},
    {"smb", kBridge, "SMB / CIFS"},
    {"sugarsync", kBridge, "SugarSync"},
    {"webdav2", kBridge, "WebDAV2"},
};

}  // namespace

std::span<const ProtocolRow> ProtocolTable() { return kTable; }

const ProtocolRow& FindProtocol(std::string_view type) {
  static constexpr ProtocolRow kUnknown;
  type = type.substr(0, type.find(';'));
  const auto* const row =
      std::ranges::find_if(kTable, [&](const ProtocolRow& known) { return type == known.type; });
  return row == std::end(kTable) ? kUnknown : *row;
}
