// Whose is the server's copy of a file?
//
// It is replaced or deleted only if it equals a version that we knew or content that we sent, never
// because it looks old: clocks differ, and `cp -p`, `rsync -a` and restored backups bring old
// times.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "filesystem/base/file_version.h"
#include "filesystem/base/server_traits.h"
#include "filesystem/uploads/sent_content.h"

// All that is known of it, as a value: a delete that comes late keeps one.
struct ServerCopy {
  // Whether a look-up has found a version that we knew; `only_whole`: and that is no leftover.
  bool IsKnown(const _FS_FILE_V2& found, bool only_whole = false) const;
  // SUCCESS when it is all or a part of what we sent, ALREADY_EXISTS when it is somebody else's,
  // FILE_READ_FAILED when the server doesn't give it. `is_whole` may be null.
  AERROR CheckContent(IProtocol_V2& protocol, const std::string& id, const _FS_FILE_V2& found,
                      const std::shared_ptr<_FS_HANDLE>& handle, bool* is_whole = nullptr) const;

  ServerTraits server{};
  std::vector<FileVersion> versions;
  std::vector<SentContent> sent;  // The newest last.
};
