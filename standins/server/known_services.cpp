#include "standins/server/known_services.h"

#include <algorithm>
#include <iterator>

namespace server {
namespace {

// With both parameters each sign-in brings a refresh token, not only the first.
constexpr char kGoogleAuthorize[] =
    "https://accounts.google.com/o/oauth2/v2/auth?access_type=offline&prompt=consent";
constexpr char kGoogleToken[] = "https://oauth2.googleapis.com/token";
constexpr char kGoogleConsole[] =
    "In the Google Cloud console (https://console.cloud.google.com/apis/credentials) create an\n"
    "OAuth client of the type \"Web application\". Publish the app there, or Google ends each\n"
    "sign-in after seven days.";

constexpr char kDropboxAuthorize[] =
    "https://www.dropbox.com/oauth2/authorize?token_access_type=offline";
constexpr char kDropboxToken[] = "https://api.dropboxapi.com/oauth2/token";
constexpr char kDropboxConsole[] =
    "In Dropbox's app console (https://www.dropbox.com/developers/apps) create an app with "
    "\"Scoped\n"
    "access\" and \"Full Dropbox\". The id is its app key, the secret its app secret.";
constexpr char kDropboxPermissions[] =
    "Tick account_info.read, files.metadata.read, files.metadata.write, files.content.read,\n"
    "files.content.write, sharing.read and sharing.write, before the first sign-in.";

constexpr char kMicrosoftAuthorize[] =
    "https://login.microsoftonline.com/common/oauth2/v2.0/authorize";
constexpr char kMicrosoftToken[] = "https://login.microsoftonline.com/common/oauth2/v2.0/token";
constexpr char kMicrosoftConsole[] =
    "In Microsoft's Entra admin center (https://entra.microsoft.com, \"App registrations\") "
    "register\n"
    "an app for accounts in any organization and personal ones, with the platform \"Web\". The id "
    "is\n"
    "its application (client) id, the secret the value of a new client secret.";
constexpr char kOneDrivePermissions[] =
    "Add the delegated permissions Files.ReadWrite.All and offline_access of Microsoft Graph.";

const KnownService kServices[] = {
    {"gdrive", kGoogleAuthorize, kGoogleToken, "https://www.googleapis.com/auth/drive",
     kGoogleConsole, "Switch on the Google Drive API."},
    {"google_photo", kGoogleAuthorize, kGoogleToken,
     "openid email profile https://www.googleapis.com/auth/photoslibrary.appendonly"
     " https://www.googleapis.com/auth/photoslibrary.readonly.appcreateddata"
     " https://www.googleapis.com/auth/photoslibrary.edit.appcreateddata",
     kGoogleConsole, "Switch on the Photos Library API."},
    {"google_cloud_storage", kGoogleAuthorize, kGoogleToken,
     "openid email profile https://www.googleapis.com/auth/devstorage.read_write", kGoogleConsole,
     "Switch on the Cloud Storage JSON API."},
    {"dropbox", kDropboxAuthorize, kDropboxToken, "", kDropboxConsole, kDropboxPermissions},
    {"dropboxbiz", kDropboxAuthorize, kDropboxToken, "", kDropboxConsole, kDropboxPermissions},
    {"box", "https://account.box.com/api/oauth2/authorize", "https://api.box.com/oauth2/token", "",
     "In Box's developer console (https://app.box.com/developers/console) create a platform app\n"
     "with \"User Authentication (OAuth 2.0)\".",
     "Tick \"Write all files and folders stored in Box\"."},
    {"onedrive_v2", kMicrosoftAuthorize, kMicrosoftToken, "offline_access Files.ReadWrite.All",
     kMicrosoftConsole, kOneDrivePermissions},
    {"onedrivebiz_v2", kMicrosoftAuthorize, kMicrosoftToken, "offline_access Files.ReadWrite.All",
     kMicrosoftConsole, kOneDrivePermissions},
    {"sharepoint", kMicrosoftAuthorize, kMicrosoftToken,
     "offline_access User.Read Files.ReadWrite.All Sites.ReadWrite.All", kMicrosoftConsole,
     "Add the delegated permissions User.Read, Files.ReadWrite.All, Sites.ReadWrite.All and\n"
     "offline_access of Microsoft Graph."},
    {"pcloud", "https://my.pcloud.com/oauth2/authorize", "https://api.pcloud.com/oauth2_token", "",
     "At pCloud (https://docs.pcloud.com/my_apps/) create an app.", "Give it write access."},
    {"yandex", "https://oauth.yandex.com/authorize", "https://oauth.yandex.com/token", "",
     "At Yandex (https://oauth.yandex.com/client/new/id/) create an app \"For user "
     "authorization\",\n"
     "for \"Web services\". One \"For API access or debugging\" can't have the redirect address.",
     "Give it the permissions cloud_api:disk.info, cloud_api:disk.read and cloud_api:disk.write."},
};

}  // namespace

const KnownService* FindKnownService(std::string_view type) {
  const auto found = std::ranges::find(kServices, type, &KnownService::type);
  return found == std::end(kServices) ? nullptr : found;
}

}  // namespace server
