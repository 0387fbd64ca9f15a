// A connector knows some items by itself, such as its root, and looks them up without the server.
#pragma once

#include "common/records.h"

// In the record of a folder that it has made up, and of a file whose content it has.
inline constexpr unsigned kAttrVirtual = 0x40;

// Whether a look-up of a folder with these attributes is answered by the server.
inline bool IsFolderOnServer(unsigned attributes) {
  return !(attributes & (kAttrRoot | kAttrVirtual));
}
