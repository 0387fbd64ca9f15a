// Passes the tree's change notices on to all that remembers names outside it.
#pragma once

#include "filesystem/base/export_service.h"
#include "filesystem/base/file_system_internal.h"
#include "filesystem/base/notifier.h"

class NotifyExportService final : public INotifier {
 public:
  NotifyExportService(IExportService& service, IFileSystemInternal& file_system)
      : service_(service), file_system_(file_system) {}

  // NOT_SUPPORTED for NE_FREESPACE, FS_INITIALIZE_FIRST while no volume is mounted.
  AERROR ChangeNotify(NOTIFYEVENT event, std::string path) override;

  // The name of the value, or "Unknown".
  static const char* GetEventMsg(NOTIFYEVENT event);

 private:
  IExportService& service_;
  IFileSystemInternal& file_system_;
};
