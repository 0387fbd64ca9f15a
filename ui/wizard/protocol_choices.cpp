#include "ui/wizard/protocol_choices.h"

#include <QHash>

#include "ui/drives/provider_icons.h"
#include "ui/state/worker.h"

namespace ui {

const std::vector<ProtocolEntry>& protocolCatalogue() {
  static const std::vector<ProtocolEntry> catalogue = [] {
    std::vector<ProtocolEntry> entries;
    const auto add = [&](ProtocolGroupKind group, std::initializer_list<const char*> types) {
      for (const char* type : types) entries.push_back({type, group});
    };
    add(ProtocolGroupKind::common,
        {"box", "dropbox", "ftp", "gdrive", "onedrive_v2", "s3", "sftp", "sharepoint", "dav"});
    add(ProtocolGroupKind::cloud,
        {"alibaba", "azure_blob_storage", "azure_file_storage", "backblazeb2", "dropboxbiz",
         "google_cloud_storage", "google_photo", "localdisk", "meganz", "onedrivebiz_v2", "pcloud",
         "swift", "tencent_cloud", "ucloudbiz", "yandex"});
    add(ProtocolGroupKind::other, {"drime", "filen", "filescom", "imagekit", "koofr", "opendrive",
                                   "pikpak", "protondrive", "shade", "storj", "ulozto"});
    return entries;
  }();
  return catalogue;
}

Task<std::vector<ProtocolEntry>> installedProtocols() {
  return RunOnWorker([entries = protocolCatalogue()]() mutable {
    std::erase_if(entries, [](const auto& entry) { return !isProtocolInstalled(entry.type); });
    return entries;
  });
}

Task<bool> localDiskSupported(FskitStatusSource status) {
  const FskitStatusResult result = co_await status();
  co_return !result.mountsThroughFskit();
}

QString protocolDisplayName(const QString& type) {
  static const QHash<QString, QString> names = {{"alibaba", "Alibaba Cloud"},
                                                {"azure_blob_storage", "Azure Blob Storage"},
                                                {"azure_file_storage", "Azure File Storage"},
                                                {"backblazeb2", "Backblaze B2"},
                                                {"box", "Box"},
                                                {"cloudinary", "Cloudinary"},
                                                {"dav", "WebDAV"},
                                                {"drime", "Drime"},
                                                {"dropbox", "Dropbox"},
                                                {"dropboxbiz", "Dropbox for Business"},
                                                {"fichier", "1Fichier"},
                                                {"filefabric", "Enterprise File Fabric"},
                                                {"filen", "Filen"},
                                                {"filescom", "Files.com"},
                                                {"ftp", "FTP"},
                                                {"gdrive", "Google Drive"},
                                                {"google_cloud_storage", "Google Cloud Storage"},
                                                {"google_photo", "Google Photos"},
                                                {"hdfs", "Hadoop HDFS"},
                                                {"iclouddrive", "iCloud Drive"},
                                                {"imagekit", "ImageKit"},
                                                {"internetarchive", "Internet Archive"},
                                                {"koofr", "Koofr"},
                                                {"linkbox", "Linkbox"},
                                                {"localdisk", "Local Disk"},
                                                {"meganz", "Mega"},
                                                {"netstorage", "Akamai NetStorage"},
                                                {"onedrive", "OneDrive"},
                                                {"onedrive4b", "OneDrive for Business"},
                                                {"onedrive_v2", "OneDrive"},
                                                {"onedrivebiz_v2", "OneDrive for Business"},
                                                {"opendrive", "OpenDrive"},
                                                {"oracleobjectstorage", "Oracle Object Storage"},
                                                {"pcloud", "pCloud"},
                                                {"pikpak", "PikPak"},
                                                {"pixeldrain", "Pixeldrain"},
                                                {"protondrive", "Proton Drive"},
                                                {"qingstor", "QingStor"},
                                                {"quatrix", "Quatrix"},
                                                {"s3", "S3"},
                                                {"seafile", "Seafile"},
                                                {"sftp", "SFTP"},
                                                {"shade", "Shade"},
                                                {"sharepoint", "SharePoint"},
                                                {"sia", "Sia"},
                                                {"smb", "SMB / CIFS"},
                                                {"storj", "Storj"},
                                                {"sugarsync", "SugarSync"},
                                                {"swift", "Swift"},
                                                {"tencent_cloud", "Tencent Cloud"},
                                                {"ucloudbiz", "ucloud biz"},
                                                {"ulozto", "Uloz.to"},
                                                {"webdav2", "WebDAV2"},
                                                {"yandex", "Yandex"}};
  return names.value(type, providerLabel(type));
}

}  // namespace ui
