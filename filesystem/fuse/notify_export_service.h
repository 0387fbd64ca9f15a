// Passes the tree's change notices on to all that remembers names outside it.
#pragma once

#include "filesystem/engine/export_service.h"
#include "filesystem/engine/file_system_internal.h"
#include "filesystem/engine/notifier.h"

class NotifyExportService final : public INotifier {
 public:
  NotifyExportService(IExportService& service, IFileSystemInternal& file_system)
      : service_(service), file_system_(file_system) {}

  // NOT_SUPPORTED for NE_FREESPACE, FS_INITIALIZE_FIRST while no volume is mounted.
  AERROR ChangeNotify(NOTIFYEVENT event, std::string path) override;

 private:
  IExportService& service_;
  IFileSystemInternal& file_system_;
};
