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
    "OAuth client of the type \"Web application\".";
constexpr char kGoogleAudience[] =
    "Publish the app under \"Audience\" (https://console.cloud.google.com/auth/audience), or\n"
    "Google ends each sign-in after seven days. It then warns that it hasn't verified the app:\n"
    "choose \"Advanced\", and go on.";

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
    "With a private Microsoft account, first sign up for Azure (https://azure.microsoft.com):\n"
    "there is no other way to register an app.\n\n"
    "In Microsoft's Entra admin center (https://entra.microsoft.com, \"App registrations\") "
    "register\n"
    "an app for accounts in any organization and personal ones, with the platform \"Web\". The id "
    "is\n"
    "its application (client) id, the secret the value of a new client secret.";
constexpr char kOneDrivePermissions[] =
    "Add the delegated permissions Files.ReadWrite.All and offline_access of Microsoft Graph.";

const KnownService kServices[] = {
    {"gdrive", kGoogleAuthorize, kGoogleToken, Proof::kSecretAndPkce,
     "https://www.googleapis.com/auth/drive", kGoogleConsole, "Switch on the Google Drive API.",
     kGoogleAudience},
    {"google_photo", kGoogleAuthorize, kGoogleToken, Proof::kSecretAndPkce,
     "openid email profile https://www.googleapis.com/auth/photoslibrary.appendonly"
     " https://www.googleapis.com/auth/photoslibrary.readonly.appcreateddata"
     " https://www.googleapis.com/auth/photoslibrary.edit.appcreateddata",
     kGoogleConsole, "Switch on the Photos Library API.", kGoogleAudience},
    {"google_cloud_storage", kGoogleAuthorize, kGoogleToken, Proof::kSecretAndPkce,
     "openid email profile https://www.googleapis.com/auth/devstorage.read_write", kGoogleConsole,
     "Switch on the Cloud Storage JSON API.", kGoogleAudience},
    {"dropbox", kDropboxAuthorize, kDropboxToken, Proof::kSecret, "", kDropboxConsole,
     kDropboxPermissions},
    {"dropboxbiz", kDropboxAuthorize, kDropboxToken, Proof::kSecret, "", kDropboxConsole,
     kDropboxPermissions},
    {"box", "https://account.box.com/api/oauth2/authorize", "https://api.box.com/oauth2/token",
     Proof::kSecret, "",
     "In Box's developer console (https://app.box.com/developers/console) create a platform app\n"
     "with \"User Authentication (OAuth 2.0)\".",
     "Tick \"Write all files and folders stored in Box\"."},
    {"onedrive_v2", kMicrosoftAuthorize, kMicrosoftToken, Proof::kSecretAndPkce,
     "offline_access Files.ReadWrite.All", kMicrosoftConsole, kOneDrivePermissions},
    {"onedrivebiz_v2", kMicrosoftAuthorize, kMicrosoftToken, Proof::kSecretAndPkce,
     "offline_access Files.ReadWrite.All", kMicrosoftConsole, kOneDrivePermissions},
    {"sharepoint", kMicrosoftAuthorize, kMicrosoftToken, Proof::kSecretAndPkce,
     "offline_access User.Read Files.ReadWrite.All Sites.ReadWrite.All", kMicrosoftConsole,
     "Add the delegated permissions User.Read, Files.ReadWrite.All, Sites.ReadWrite.All and\n"
     "offline_access of Microsoft Graph."},
    {"pcloud", "https://my.pcloud.com/oauth2/authorize", "https://api.pcloud.com/oauth2_token",
     Proof::kSecret, "", "At pCloud (https://docs.pcloud.com/my_apps/) create an app.",
     "Give it write access."},
    {"yandex", "https://oauth.yandex.com/authorize", "https://oauth.yandex.com/token",
     Proof::kSecret, "",
     "At Yandex (https://oauth.yandex.com/client/new/id/) create an app \"For user "
     "authorization\",\n"
     "for \"Web services\". One \"For API access or debugging\" can't have the redirect address.",
     "Give it the permissions cloud_api:disk.info, cloud_api:disk.read and cloud_api:disk.write."},

    // Signing in to Tessara itself.
    {"login.google", "https://accounts.google.com/o/oauth2/v2/auth", kGoogleToken,
     Proof::kSecretAndPkce, "openid email", kGoogleConsole,
     "Publish the app under \"Audience\" (https://console.cloud.google.com/auth/audience), or "
     "only\n"
     "the test users that are named there can sign in."},
    {"login.apple", "", "", Proof::kSecretAndPkce, "",
     "Apple itself answers only to a public https address, and takes no secret but a token that "
     "has\n"
     "to be signed anew twice a year, which this server can't do. A service that signs people in\n"
     "with Apple and speaks OpenID Connect can stand between.",
     "Register a client there, with the scopes \"openid email\"."},
};

}  // namespace

const KnownService* FindKnownService(std::string_view type) {
  const auto found = std::ranges::find(kServices, type, &KnownService::type);
  return found == std::end(kServices) ? nullptr : found;
}

}  // namespace server
