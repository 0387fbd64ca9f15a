// The storage types that a new drive may have.
#pragma once

#include <vector>

#include "common/protocol_table.h"
#include "ui/drives/fskit_status.h"

namespace ui {

struct ProtocolEntry {
  QString type;
  ProtocolRow::Group group;
};

// Group by group, each by name.
const std::vector<ProtocolEntry>& protocolCatalogue();

// Those of them whose connector is installed and can sign in. The disk is read on a worker.
Task<std::vector<ProtocolEntry>> usableProtocols();

// FSKit can't mount a local folder.
Task<bool> localDiskSupported(FskitStatusSource status);

}  // namespace ui
