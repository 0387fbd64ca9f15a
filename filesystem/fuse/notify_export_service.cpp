#include "filesystem/fuse/notify_export_service.h"

AERROR NotifyExportService::ChangeNotify(NOTIFYEVENT event, std::string path) {
  if (event == NE_FREESPACE) return AERROR::NOT_SUPPORTED;
  // A name that a listing shows must be found, however recently it was missing.
  if (event == NE_CREATE || event == NE_MKDIR) {
    file_system_.InvalidateNegativeCacheExact(path.c_str());
  }
  if (event == NE_MKDIR) file_system_.InvalidateNegativeCacheChildren(path.c_str());
  return service_.NotifyDirectoryChange(path, event) ? AERROR::SUCCESS
                                                     : AERROR::FS_INITIALIZE_FIRST;
}
