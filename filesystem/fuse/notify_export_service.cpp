#include "filesystem/fuse/notify_export_service.h"

#include "common/log.h"

const char* NotifyExportService::GetEventMsg(NOTIFYEVENT event) {
  switch (event) {
    case NE_RENAMEITEM:
      return "NE_RENAMEITEM";
    case NE_CREATE:
      return "NE_CREATE";
    case NE_DELETE:
      return "NE_DELETE";
    case NE_MKDIR:
      return "NE_MKDIR";
    case NE_RMDIR:
      return "NE_RMDIR";
    case NE_DRIVE_REMOVE:
      return "NE_DRIVE_REMOVE";
    case NE_DRIVE_ADD:
      return "NE_DRIVE_ADD";
    case NE_UPDATEDIR:
      return "NE_UPDATEDIR";
    case NE_UPDATEITEM:
      return "NE_UPDATEITEM";
    case NE_RENAMEFOLDER:
      return "NE_RENAMEFOLDER";
    case NE_FREESPACE:
      return "NE_FREESPACE";
    case NE_UPDATECONTENT:
      return "NE_UPDATECONTENT";
  }
  return "Unknown";
}

AERROR NotifyExportService::ChangeNotify(NOTIFYEVENT event, std::string path) {
  if (event == NE_FREESPACE) return AERROR::NOT_SUPPORTED;
  TS_LOG(DEBUG, kLogFileSystem, "%s: %s /%s", __func__, GetEventMsg(event), path.c_str());
  // A name that a listing shows must be found, however recently it was missing.
  if (event == NE_CREATE || event == NE_MKDIR) {
    file_system_.InvalidateNegativeCacheExact(path.c_str());
  }
  if (event == NE_MKDIR) file_system_.InvalidateNegativeCacheChildren(path.c_str());
  return service_.NotifyDirectoryChange(path, event) ? AERROR::SUCCESS
                                                     : AERROR::FS_INITIALIZE_FIRST;
}
