#include "ui/wizard/protocol_choices.h"

#include "ui/protocols/protocol_catalog.h"
#include "ui/state/worker.h"

namespace ui {

const std::vector<ProtocolEntry>& protocolCatalogue() {
  static const std::vector<ProtocolEntry> catalogue = [] {
    std::vector<ProtocolEntry> entries;
    for (const ProtocolRow& row : ProtocolTable()) {
      if (row.group != ProtocolRow::Group::kNowhere) entries.push_back({row.type, row.group});
    }
    return entries;
  }();
  return catalogue;
}

Task<std::vector<ProtocolEntry>> usableProtocols() {
  return runOnWorker([entries = protocolCatalogue()]() mutable {
    const QStringList unusable = QString(TESSARA_UNUSABLE_STORAGES).split(',');
    std::erase_if(entries, [&](const ProtocolEntry& entry) {
      return unusable.contains(entry.type) || !isProtocolInstalled(entry.type);
    });
    return entries;
  });
}

Task<bool> localDiskSupported(FskitStatusSource status) {
  const FskitStatusResult result = co_await status();
  co_return !result.mountsThroughFskit();
}

}  // namespace ui
