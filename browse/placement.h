// How a local file gets its name on a storage. The name never lacks a whole file on the way, and
// what has it goes only when it is the very version that the user has agreed to replace.
//
// Most storages put a finished upload in the old file's place themselves, and the item keeps its id
// with its share links and versions. One that writes in place gets the bytes as a draft beside the
// file; then the old file steps aside, the draft takes its name, and the old one goes last.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "browse/server_files.h"
#include "browse/storage.h"
#include "browse/upload_notes.h"
#include "common/local_transfer.h"

namespace tsbr {

struct PlacementOrder {
  std::string path;    // The local file.
  std::string folder;  // Its id.
  std::string name;
  std::optional<_FS_FILE_V2> replaced;  // As a look-up gave it.
};

class Placement {
 public:
  Placement(Storage& storage, std::shared_ptr<_FS_HANDLE> handle, PlacementOrder order);

  // On success `placed` is the server's file. ALREADY_EXISTS when something else has the name,
  // unless that is the very content: what an earlier attempt has sent is not sent again. Closing
  // the handle stops it only until the whole file is on the server.
  AERROR Run(_FS_FILE_V2* placed, std::string* message);

 private:
  void AdoptEarlierAttempt();
  // SUCCESS when the upload may go on. `sent` bytes of it may be what the name shows.
  AERROR CheckName(long long sent);
  AERROR CheckContent(const _FS_FILE_V2& found, long long sent);
  AERROR Send(const std::string& name, UploadRules rules, _FS_FILE_V2* sent, std::string* message);

  AERROR SendOver(_FS_FILE_V2* placed, std::string* message);
  AERROR SendBeside(_FS_FILE_V2* placed, std::string* message);

  Storage& storage_;
  const ServerFiles server_;
  const std::shared_ptr<_FS_HANDLE> handle_;
  PlacementOrder order_;
  std::optional<_FS_FILE_V2> there_;  // The server's file, when it has our content already.
};

// A file that has got its name after its upload had ended.
struct LatePlacement {
  std::string source;  // The local file.
  _FS_FILE_V2 file;
};

// Puts right what uploads have left that ended without a server or with their process: in one
// folder, or in all. Blocks.
std::vector<LatePlacement> PutLeftoversRight(Storage& storage,
                                             const std::optional<std::string>& folder);

}  // namespace tsbr
