#include "connectors/common/endpoints.h"

#include <cstdlib>
#include <utility>

#include "platform/profile.h"

namespace {

constexpr std::pair<std::string_view, const char*> kBuiltIn[] = {
    {"azure_blob", "https://{account}.blob.core.windows.net/"},
    {"azure_file", "https://{account}.file.core.windows.net/"},
    {"b2", "https://api.backblazeb2.com"},
    {"box_api", "https://api.box.com"},
    {"box_upload", "https://upload.box.com"},
    {"discovery", "https://api.office.com"},
    {"dropbox_api", "https://api.dropboxapi.com"},
    {"dropbox_content", "https://content.dropboxapi.com"},
    {"dropbox_notify", "https://notify.dropboxapi.com"},
    {"gcs", "https://storage.googleapis.com"},
    {"google", "https://www.googleapis.com"},
    {"graph", "https://graph.microsoft.com"},
    {"onedrive_old", "https://api.onedrive.com"},
    {"pcloud", "https://api.pcloud.com"},
    {"pcloud_europe", "https://eapi.pcloud.com"},
    {"photos", "https://photoslibrary.googleapis.com"},
    {"yandex", "https://cloud-api.yandex.net"},
};

}  // namespace

std::string Endpoint(std::string_view key) {
  if (const char* file = std::getenv("TS_ENDPOINTS")) {
    if (auto address = ReadProfileValue("ENDPOINTS", std::string(key), file)) return *address;
  }
  for (const auto& [name, address] : kBuiltIn) {
    if (name == key) return address;
  }
  return {};
}
