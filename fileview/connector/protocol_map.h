#pragma once

#include <QString>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/export.h"

struct StorageType {
  const char* id;
  const char* name;
  QString help = {};  // Markup, in the present language.
};

// The types that the browser can connect to: fewer than the loader knows, and not all are shipped.
TS_VISIBLE std::vector<StorageType> BrowsableStorageTypes();

// A new, unloaded object for each of them, by type id.
template <class Dll>
struct ProtocolMap {
  ProtocolMap() {
    for (const StorageType& type : BrowsableStorageTypes())
      table[type.id] = std::make_shared<Dll>(type.id, type.name, type.help);
  }

  std::unordered_map<std::string, std::shared_ptr<Dll>> table;
};
