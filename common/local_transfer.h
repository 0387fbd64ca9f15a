// Whole files between a connector and the local disk, for the programs that browse a drive without
// mounting it. Both calls block until the transfer is over and throw nothing. Closing `handle`,
// from any thread, stops them: the result is INVALID_HANDLE then, whatever the connector said.
// Progress goes to the handle's callback. `message`, unless null, gets the word on a failure.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "common/protocol.h"

// Copies the item into the file `path`, which is made or emptied. SUCCESS means that all of it is
// there; after a failure the file stays as far as it got.
// A listing may be old, so the item is looked up first, and `item` is up to date afterwards.
// FILE_OPEN_FAILED, FILE_WRITE_FAILED: the local file. FILE_READ_FAILED also for too few bytes, and
// when the item changed while it was read.
[[nodiscard]] AERROR DownloadToFile(IProtocol_V2& protocol,
                                    const std::shared_ptr<_FS_HANDLE>& handle, _FS_FILE_V2& item,
                                    const std::string& path, std::string* message);

struct UploadRules {
  UPLOAD_FLAG flag = UPLOAD_FLAG::kBrowser;
  // Called before the last bytes of a file are handed out, with the number of those before them.
  // What it gives in place of SUCCESS stops the upload there, and is its result.
  std::function<AERROR(ICacheIO& source, long long sent)> confirm;
};

// Sends the regular file `path` into the folder `parent`. `item` brings the name and, to overwrite,
// the id; its size is taken from the file. On success it is the server's item, with the file's
// content as it was when the last of it was read.
// What a broken upload without an id leaves on the server under that name is deleted, if possible:
// after a failure such an item has an id only when a file of this upload is still there.
// FILE_OPEN_FAILED: no readable regular file. FILE_READ_FAILED: it changed while it was sent.
[[nodiscard]] AERROR UploadFromFile(IProtocol_V2& protocol,
                                    const std::shared_ptr<_FS_HANDLE>& handle,
                                    const std::string& parent, _FS_FILE_V2& item,
                                    const std::string& path, std::string* message,
                                    const UploadRules& rules = {});

// The size of a file that UploadFromFile would take; nothing for any other. Never blocks on a pipe.
std::optional<long long> UploadSourceSize(const std::string& path);
