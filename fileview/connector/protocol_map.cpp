#include "fileview/connector/protocol_map.h"

#include <QApplication>

namespace {

QString Link(const char* address, const QString& text) {
  return QString(R"(<a href="%1">%2</a>)").arg(address, text);
}

}  // namespace

std::vector<StorageType> BrowsableStorageTypes() {
  const QString own_key =
      Link(GOOGLE_KEY_HELP_URL,
           QApplication::tr("Recommend to register your own API KEY and SECRET KEY."));
  const QString albums =
      Link(GOOGLE_PHOTOS_HELP_URL,
           QApplication::tr("Upload restricted to Albums/%1 according to Google API "
                            "policy<br/>(rename, delete, and move not supported).")
               .arg("OVLib"));
  return {
      {"backblazeb2", "Backblaze B2",
       QApplication::tr("Rename and move operations are not supported.")},
      {"box", "Box"},
      {"dropbox", "Dropbox"},
      {"dropboxbiz", "Dropbox for Business"},
      {"ftp", "FTP"},
      {"gdrive", "Google Drive", own_key},
      {"google_cloud_storage", "Google Cloud Storage"},
      {"localdisk", "Local Disk"},
      {"onedrive", "OneDrive"},
      {"onedrive4b", "OneDrive for Business"},
      {"onedrive_v2", "OneDrive"},
      {"onedrivebiz_v2", "OneDrive for Business"},
      {"s3", "S3"},
      {"sftp", "SFTP"},
      {"swift", "Swift"},
      {"ucloudbiz", "ucloud biz"},
      {"dav", "WebDAV"},
      {"yandex", "Yandex"},
      {"meganz", "Mega"},
      {"azure_blob_storage", "Azure Blob Storage"},
      {"azure_file_storage", "Azure File Storage"},
      {"pcloud", "pCloud"},
      {"google_photo", "Google Photos", albums},
      {"sharepoint", "SharePoint"},
      {"tencent_cloud", "Tencent Cloud"},
      {"alibaba", "Alibaba Cloud"},
      // Served by a bridge library that is not ours.
      {"koofr", "Koofr"},
      {"storj", "Storj"},
      {"sia", "Sia"},
      {"internetarchive", "Internet Archive"},
      {"fichier", "1Fichier"},
      {"filefabric", "Enterprise File Fabric"},
      {"filen", "Filen"},
      {"filescom", "Files.com"},
      {"hdfs", "Hadoop HDFS"},
      {"iclouddrive", "iCloud Drive"},
      {"imagekit", "ImageKit"},
      {"linkbox", "Linkbox"},
      {"netstorage", "Akamai NetStorage"},
      {"opendrive", "OpenDrive"},
      {"oracleobjectstorage", "Oracle Object Storage"},
      {"pixeldrain", "Pixeldrain"},
      {"protondrive", "Proton Drive"},
      {"drime", "Drime"},
      {"shade", "Shade"},
      {"pikpak", "PikPak"},
      {"qingstor", "QingStor"},
      {"quatrix", "Quatrix"},
      {"seafile", "Seafile"},
      {"smb", "SMB / CIFS"},
      {"sugarsync", "SugarSync"},
      {"ulozto", "Uloz.to"},
      {"cloudinary", "Cloudinary"},
      {"webdav2", "WebDAV2 (rclone)"},
  };
}
