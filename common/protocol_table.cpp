#include "common/protocol_table.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::pair<std::string_view, std::string_view> kModules[] = {
    {"ad_ftps", "store_ftp"},
    {"alibaba", "store_alibaba"},
    {"amazon_cloud_drive", "amazon_cloud_drive"},
    {"azure_blob_storage", "store_azureblob"},
    {"azure_file_storage", "store_azurefile"},
    {"backblazeb2", "store_b2"},
    {"box", "store_box"},
    {"dav", "store_webdav"},
    {"dropbox", "store_dropbox"},
    {"dropboxbiz", "store_dropboxbiz"},
    {"ftp", "store_ftp"},
    {"ftps", "store_ftp"},
    {"gdrive", "store_gdrive"},
    {"google_cloud_storage", "store_gcs"},
    {"google_photo", "store_gphotos"},
    {"hubic", "hubic"},
    {"localdisk", "store_localdisk"},
    {"meganz", "store_mega"},
    {"onedrive", "store_onedrive"},
    {"onedrive4b", "store_onedrivebiz"},
    {"onedrive_v2", "store_onedrive2"},
    {"onedrivebiz_v2", "store_onedrivebiz2"},
    {"pcloud", "store_pcloud"},
    {"s3", "store_s3"},
    {"sftp", "store_sftp"},
    {"sharepoint", "store_sharepoint"},
    {"skydrive", "store_onedrive"},
    {"swift", "store_swift"},
    {"tencent_cloud", "store_tencent"},
    {"ucloudbiz", "store_ucloudbiz"},
    {"videobox", "videobox"},
    {"yandex", "store_yandex"},
};

// These are served by a bridge library that is installed separately.
constexpr std::string_view kBridgeModule = "rclone_bridge";
constexpr std::string_view kBridgedTypes[] = {
    "cloudinary", "drime",
    "fichier",    "filefabric",
    "filen",      "filescom",
    "hdfs",       "iclouddrive",
    "imagekit",   "internetarchive",
    "jottacloud", "koofr",
    "linkbox",    "netstorage",
    "opendrive",  "oracleobjectstorage",
    "pikpak",     "pixeldrain",
    "premiumize", "protondrive",
    "qingstor",   "quatrix",
    "seafile",    "shade",
    "sia",        "smb",
    "storj",      "sugarsync",
    "ulozto",     "webdav2",
};

}  // namespace

std::string_view ModuleOfProtocol(std::string_view type) {
  for (const auto& [known, module] : kModules) {
    if (type == known) return module;
  }
  return std::ranges::count(kBridgedTypes, type) != 0 ? kBridgeModule : "";
}
