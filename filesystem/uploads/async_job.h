// One piece of background work that a file node owes the server or the user.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "common/records.h"
#include "filesystem/serverops/path_op_ticket.h"

struct _FS_HANDLE_EXT;

// Held by std::shared_ptr. Once it is queued, its node's job lock guards it.
struct _ASYNCJOB {
  enum Type { kUpload = 1, kMove = 2, kSetFileTime = 3, kSave = 4 };

  explicit _ASYNCJOB(Type type) : type(type) {}

  // Counts from 1, for the whole process.
  static unsigned long long NextSeq() {
    static std::atomic<unsigned long long> last = 0;
    return ++last;
  }

  const Type type;
  // Upload and save: the write handle that the job keeps open. Closing it aborts the job.
  std::shared_ptr<_FS_HANDLE_EXT> handle;
  // Move: the item with its old id and parent, and its new name. An upload needs none: it sends the
  // node as it is when its turn comes.
  _FS_FILE_V2 item;
  // Move: the id of the folder that receives the item. Save: the local path of the copy.
  std::string target;
  // Save: it has taken the place of a queued upload, which comes back should it fail.
  bool replaces_upload = false;
  // Move: its place among the server operations, taken at the rename. A new file under the old name
  // must not be uploaded before the move, which would carry it away.
  std::optional<PathOpTicket> ticket;
  // A worker has taken it. It is then the front of the queue, and only that worker removes it.
  bool picked = false;
  const unsigned long long seq = NextSeq();
  // Upload: when it was asked for; or that of the job whose place a later save has taken.
  Moment asked;
};
