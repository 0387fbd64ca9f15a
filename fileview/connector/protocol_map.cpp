#include "fileview/connector/protocol_map.h"

#include <QApplication>
#include <map>

#include "common/protocol_table.h"

namespace {

QString Link(const char* address, const QString& text) {
  return QString(R"(<a href="%1">%2</a>)").arg(address, text);
}

}  // namespace

std::vector<StorageType> BrowsableStorageTypes() {
  const std::map<std::string_view, QString> help = {
      {"backblazeb2", QApplication::tr("Rename and move operations are not supported.")},
      {"gdrive", Link(GOOGLE_KEY_HELP_URL,
                      QApplication::tr("Recommend to register your own API KEY and SECRET KEY."))},
      {"google_photo",
       Link(GOOGLE_PHOTOS_HELP_URL,
            QApplication::tr("Upload restricted to Albums/%1 according to Google API "
                             "policy<br/>(rename, delete, and move not supported).")
                .arg("OVLib"))}};
  std::vector<StorageType> types;
  for (const ProtocolRow& row : ProtocolTable()) {
    if (!*row.name) continue;
    const auto found = help.find(row.type);
    types.push_back({row.type, row.name, found == help.end() ? QString() : found->second});
  }
  return types;
}
