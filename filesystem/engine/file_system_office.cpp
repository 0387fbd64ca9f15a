// What office programs expect of a shared file server.
#include "common/log.h"
#include "filesystem/base/exact_path.h"
#include "filesystem/base/name_filter.h"
#include "filesystem/base/office_rules.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/tree/file.h"

using namespace MSOfficeHelper;

namespace {

// The kinds of open with which an office program claims a document. FUSE tells none of them.
bool ClaimsDocument(unsigned long disposition, bool flag) {
  if (disposition == 7) return true;
  return flag ? disposition == 3 || disposition == 5 : disposition == 1;
}

bool IsSomebodyElses(const std::shared_ptr<File>& node) { return node && !node->GetLocalCreated(); }

}  // namespace

bool FileSystem::IsOfflineOnly(const std::string& process, const std::string& name) {
  if (IsOfficeProcess(process) && HasNoExts(name)) return true;
  const std::shared_ptr<IFSFilter> filter = GetFSFilter();
  return filter && filter->IsOfflineOnly(process.c_str(), name.c_str());
}

// Only where ids follow names. Elsewhere a document that steps aside as "~WRL0001.tmp" would keep
// its item on the server from the one that is saved in its place, or take that along when it is
// deleted.
bool FileSystem::KeepsOfficeTempLocal(const File& node, const std::string& process) const {
  const FS_FEATURE rules = features_ & (FF_PREVENT_OFFICE_TEMP | FF_ALLOW_UPLOAD_TMP);
  return rules == FF_PREVENT_OFFICE_TEMP && IsOfficeProcess(process) &&
         node.server().ids_follow_names;
}

// Such a file means that the document is open elsewhere.
bool FileSystem::HasForeignOwnerFile(const char* document, const std::string& process) {
  for (const OwnerName kind : {OwnerName::kWhole, OwnerName::kWithoutTwo, OwnerName::kWithoutSix}) {
    const std::string owner_file = GetOfficeTempFileName(document, kind);
    if (owner_file.empty()) break;
    if (IsSomebodyElses(Exists(owner_file.c_str(), process, false))) return true;
  }
  return false;
}

AERROR FileSystem::CheckMSOfficeFilePermission(const char* path, const std::string& process,
                                               char mode, unsigned long disposition,
                                               bool flag) try {
  if (!path) return AERROR::INVALID_PARAMETER;
  return CheckOwnerFiles(path, process, mode, ClaimsDocument(disposition, flag));
} catch (...) {
  TS_LOG(CRITICAL, kLogFileSystem, "%s exception", "CheckMSOfficeFilePermission");
  return AERROR::SUCCESS;
}

AERROR FileSystem::CheckOwnerFiles(const char* path, const std::string& process, char mode,
                                   bool claims) {
  if (mode == 'r') {
    // A double click: the program that it starts is about to look for the owner file.
    if (IsShellProcess(process) && IsOfficeFileExt(path) && !IsOfficeTempFilePrefix(path)) {
      Exists(path, process, /*refresh=*/true);
    }
    const bool refused = claims && IsWordProcess(process) && IsWordFileExt(path) &&
                         HasForeignOwnerFile(path, process);
    return refused ? AERROR::ACCESS_DENIED : AERROR::SUCCESS;
  }

  bool refused = false;
  if (IsOfficeTempFileWithProcess(path, process)) {
    refused = IsSomebodyElses(Exists(path, process, /*refresh=*/true));
  } else if (IsDocumentOfProcess(path, process)) {
    refused = HasForeignOwnerFile(path, process);
  } else if (claims && IsOfficeFileWithProcess(path, process)) {
    Exists(path, process, /*refresh=*/true);
  }
  return refused ? AERROR::SHARING_VIOLATION : AERROR::SUCCESS;
}
