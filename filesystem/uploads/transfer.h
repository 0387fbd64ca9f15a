#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "common/fs_event.h"
#include "filesystem/serverops/path_op_ticket.h"
#include "filesystem/serverops/sent_content.h"
#include "filesystem/uploads/async_job.h"

class FileUpload;
struct _FS_HANDLE_EXT;

// One upload with all its attempts. Name and folder are fixed when it starts: should the file be
// renamed meanwhile, a deferred move or a second upload brings the server's copy after it.
class Transfer {
 public:
  // `queued`: when it was, unless a program waits for it.
  Transfer(FileUpload& node, std::shared_ptr<_FS_HANDLE_EXT> handle,
           std::optional<Moment> queued = {});

  // One attempt, which gives a busy server some time. After a success the node has the server's
  // answer.
  AERROR Send();
  // After the last one, with its result: if that is not the server's word, it may have the whole
  // file. Answers what has become of the upload.
  AERROR LookAfterwards(AERROR result);

  // For each call that may find a silent server and needs none of the content: whoever has closed
  // the handle goes on changing that meanwhile.
  AERROR Ask(const std::function<AERROR()>& question) const;

  // Whether an attempt with that result has found somebody else's file under a new file's name.
  bool IsNameTaken(AERROR result) const {
    return result == AERROR::ALREADY_EXISTS && snapshot.id.empty();
  }
  // Whether the last attempt has surely sent none of the content, as to a server out of reach.
  bool HasSentNothing() const;
  // Nor left a new file empty. `result` is that attempt's.
  bool HasLeftNothing(AERROR result) const;
  // The handle was closed, the file deleted, or the drive is going away.
  bool IsGivenUp() const;

  const std::shared_ptr<_FS_HANDLE_EXT> handle;
  const _FS_FILE_V2 snapshot;  // The node's record.
  const std::string path;
  const std::string server_id;
  const std::string parent_id;
  const std::weak_ptr<FileUpload> folder;
  std::string place;  // In ServerPlaces: that id, or the folder's and the name until there is one.
  _FS_FILE_V2 item;   // What the connector is given.
  // Held across the pauses between attempts too, so that nothing on this name slips in between.
  std::optional<PathOpTicket> ticket;

  // Of the last attempt.
  std::string message;  // The connector's word on it.
  UPLOAD_CAUSE cause = UPLOAD_CAUSE::kResult;
  bool may_pass = false;         // Its failure may be gone at the next, whatever the code.
  bool is_new = false;           // Before that attempt, nothing of the file had been sent.
  bool hopeless = false;         // The node lacks what any attempt needs.
  bool is_held_up = false;       // An earlier change of that name waits for the server to answer.
  bool awaits_server = false;    // It has failed only because the server doesn't answer.
  bool superseded = false;       // It landed, but another upload follows and will report for both.
  bool has_sent_former = false;  // The content was changed while only the answer was to come.

 private:
  AERROR SendOnce();
  // Ends an attempt for which the server's copy would have to be read.
  AERROR FailToRead(AERROR result) {
    cause = UPLOAD_CAUSE::kDownload;
    may_pass = true;
    return result;
  }
  // Ends an attempt. `protocol` is needed after a success only.
  AERROR Conclude(IProtocol_V2* protocol, const _FS_FILE_V2& stored, AERROR result);
  AERROR Prepare(IProtocol_V2* protocol);
  AERROR CheckOthersWork(IProtocol_V2& server);
  bool MustAsk(IProtocol_V2& server) const;
  // The server's copy is: SUCCESS when this may replace it, or has done so.
  AERROR AskWhose();
  void NoteIfLanded(_FS_FILE_V2 found, const std::string& id, unsigned long long content);
  AERROR SecureContent();
  AERROR Put(IProtocol_V2& protocol, _FS_FILE_V2& stored);
  AERROR PutIntoLostFolder(IProtocol_V2& protocol, _FS_FILE_V2& stored, AERROR result);
  AERROR PutContent(IProtocol_V2& protocol, _FS_FILE_V2& stored);
  AERROR CheckNameIsOurs(IProtocol_V2& protocol, const _FS_FILE_V2& stored);
  bool HasArrived(IProtocol_V2& protocol, const SentContent& sent, const _FS_FILE_V2& stored);
  void ApplySuccess(IProtocol_V2& protocol, _FS_FILE_V2 stored);

  FileUpload& node_;
  const bool is_queued_;
  platform::TimePoint begun_;            // The last attempt.
  std::optional<_FS_FILE_V2> landed_;    // The server's record, once all is known to be there.
  bool may_be_overwritten_ = false;      // By what an earlier upload has sent.
  std::shared_ptr<const void> content_;  // Keeps the cached file open, also between attempts.
};
