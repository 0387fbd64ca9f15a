#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "common/protocol.h"

namespace tsbr {

// A drive that is signed in, as its uploads need it.
struct Storage {
  std::string type;
  std::string notes;  // The folder for upload_notes.h, or empty.
  // It takes files and nothing else: no renames, or what arrives is gone at once, as for printing.
  // An upload has found that out.
  std::atomic<bool> is_drop_box = false;
  std::shared_ptr<IProtocol_V2> protocol;
};

}  // namespace tsbr
