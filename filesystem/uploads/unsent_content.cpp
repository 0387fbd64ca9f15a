/*
 * Keeps changed file content from being lost while the server doesn't have it. It does so in two
 * ways: a record that points the next start at the cached file, and a full copy written through
 * tskeep::Keep. The record follows the content through emptying, truncation and renaming, and goes
 * once the content is settled. On unmount, outstanding uploads and then unsaved content are copied
 * out. Should an upload be cut by that, SettleCutPut looks at the server and deletes a partial new
 * file only if the current content has been kept. Comparing version_ with kept_version_ tells
 * whether the copy is still up to date.
 */
#include "filesystem/uploads/unsent_content.h"

#include "common/log.h"
#include "common/protocol_call.h"
#include "common/text.h"
#include "filesystem/keep/keep_store.h"
#include "filesystem/uploads/file_upload.h"
#include "filesystem/uploads/transfer.h"

// Both steps run under one lock. RecordLocked checks the modified mark under the same lock, so it
// can't write a new record between them, and finds nothing worth keeping afterwards.
void UnsentContent::Settle() {
  std::lock_guard lock(lock_);
  record_.Drop();  // First: once the mark is gone the cache may punch holes into the linked file.
  node_.FileState::SetUnmodified();
}

void UnsentContent::DropRecord() {
  std::lock_guard lock(lock_);
  record_.Drop();
}

bool UnsentContent::IsWorthKeeping() {
  // An empty file counts only if it has no former content. One that was just emptied has nothing
  // new to keep until data arrives.
  const bool has_come = node_.Size() > 0 || !node_.HasFormerContent();
  return has_come && !node_.IsFolder() && node_.IsModified() && !node_.IsUnlinked() &&
         node_.GetState() != FILE_STATE::DELETE_PENDING && kept_version_ != version_ &&
         node_.IsCacheOpened();
}

AERROR UnsentContent::EmptyContent(bool again) {
  std::lock_guard lock(lock_);
  // On failure the record stays as it was, and so goes on describing the content that is still
  // there.
  if (const AERROR failure = node_.EmptyContent()) return failure;
  // Comes before SetAside, so that the earlier record is the one set aside, not one written since
  // for content that no longer counts.
  if (again) record_.BringBack();
  record_.SetAside();
  return AERROR::SUCCESS;
}

void UnsentContent::NoteContentBack(unsigned long long version) {
  std::lock_guard lock(lock_);
  record_.BringBack();
  version_ = version;
}

bool UnsentContent::RecordUnsent() {
  std::lock_guard lock(lock_);
  return RecordLocked(node_.Size());
}

void UnsentContent::RecordBeforeCut(long long size) {
  std::lock_guard lock(lock_);
  // Growing needs no early record. For a cut from 100 to 40 bytes the record says 40 first: a
  // crash in between leaves 100 bytes, which is not shorter than recorded.
  if (record_.Exists() && size < node_.Size()) RecordLocked(size);
}

// The caller must hold lock_. Having nothing worth keeping counts as success; false comes only
// from the write itself.
bool UnsentContent::RecordLocked(long long size) {
  if (!IsWorthKeeping()) return true;
  return record_.Write({.path = "/" + node_.BuildPath('/'),
                        .server_id = node_.SnapshotId(),
                        .size = size,
                        .cache_file = node_.CompleteCacheFile(),
                        .version = version_},
                       node_.HasFormerContent());
}

void UnsentContent::RefreshUnsentRecord() {
  // Updates the path and size of an existing record but never creates the first one.
  if (record_.Exists()) RecordUnsent();
}

void UnsentContent::KeepOutstandingUploads() {
  if (!tskeep::IsConfigured() || node_.OutstandingUploadKind() == kNoUpload) return;
  // Set before the copy is made, whatever becomes of that; SettleCutPut does its work only if it
  // finds this flag.
  cut_by_unmount_ = true;
  KeepContent("UNMOUNT-CUT-UPLOAD", "tessara3#1245");
}

void UnsentContent::KeepUnsavedOnUnmount() {
  if (!tskeep::IsConfigured()) return;
  KeepContent("UNMOUNT-KEEP-UNSAVED", "tessara3#1348");
  // A part of a new file would look like a whole one.
  const bool is_kept = kept_version_ == version_;
  // While a put is in flight its leftovers are not touched here. SettleCutPut takes them over if
  // that put ends up aborted.
  if (is_kept && !node_.IsPutInFlight()) node_.leftovers().DeleteFailedPut(true);
}

bool UnsentContent::KeepIfServerCopyIsCut() {
  const bool may_be_cut =
      node_.HasServerId() && (node_.KnownCopy().HasSent() || node_.IsPutInFlight());
  // The order matters: for a server known to write in place the lookup is skipped and the content
  // is kept at once. Otherwise only a copy found whole makes keeping needless.
  if (!may_be_cut || (!node_.server().writes_in_place && IsServerCopyWhole())) return true;
  return KeepContent("CANCELLED-CUT-UPLOAD", "tessara3#1245");
}

// Some WebDAV servers write in place too, and nothing tells which. What is known of the place won't
// do: that may be the very part that an upload has left.
bool UnsentContent::IsServerCopyWhole() {
  const std::shared_ptr<IProtocol_V2> protocol = node_.GetProtocol();
  _FS_FILE_V2 found;
  // Having no connection, a failed lookup or an unknown version all count as not whole, so in
  // doubt the content gets kept.
  return protocol &&
         LookUpItem(*protocol, node_.BuildServerId(), node_.SnapshotData(), &found) ==
             AERROR::SUCCESS &&
         ServerCopy{.versions = node_.KnownVersions()}.IsKnown(found);
}

// Whether nothing is left to keep.
bool UnsentContent::KeepContent(const char* tag, const char* case_reference) {
  if (!IsWorthKeeping()) return true;
  // Must run without lock_ held, as RecordUnsent takes it and the mutex is not recursive.
  RecordUnsent();  // Should the copy fail, or this process be ended, the next start tries again.

  // Taken before copying, so that a change made meanwhile is noticed. If version 7 is being copied
  // when a write makes it 8, kept_version_ becomes 7 and the file is still worth keeping.
  const unsigned long long version = version_;
  const _FS_FILE_V2 item = node_.SnapshotData();
  const std::string path = "/" + node_.BuildPath('/');
  const auto write_copy = [&](const std::string& target) {
    return node_.SaveCacheToFile(nullptr, &item, target);
  };
  const auto [kept, reason, in_journal] =
      tskeep::Keep({path, item.size, item.id.empty(), node_.CompleteCacheFile(), write_copy});
  if (!kept.empty()) {
    // Locked only now, so that writers of the record don't wait for the whole copy.
    std::lock_guard lock(lock_);
    kept_version_ = version;
    // The user is told of what is in the journal. The next start sees to the rest.
    if (version == version_ && in_journal) record_.BringBack();
  }
  TS_LOG_AT(kept.empty() ? LOGLEVEL::ERROR : LOGLEVEL::WARNING, kLogFileSystem,
            "%s path=%s size=%lld id=%s new=%d kept=%s%s (%s)", tag, path.c_str(), item.size,
            item.id.c_str(), item.id.empty(), kept.empty() ? "NO -- " : kept.c_str(),
            reason.c_str(), case_reference);
  // True means that a copy exists, even if the content has changed since it was begun.
  return !kept.empty();
}

void UnsentContent::SettleCutPut(IProtocol_V2& protocol, const Transfer& transfer,
                                 const _FS_FILE_V2& item) {
  // The exchange clears the flag, so one unmount leads to at most one such check. Uploads aborted
  // for other reasons end here.
  if (!cut_by_unmount_.exchange(false)) return;
  const std::string path = "/" + transfer.path;
  // A negative position is reported as 0 bytes sent.
  const long long sent = std::max(transfer.handle->position.load(), 0LL);
  const auto note = [&](const char* outcome, long long server_size, const std::string& line,
                        LOGLEVEL level = LOGLEVEL::WARNING) {
    tskeep::NoteServer(path, outcome, server_size, sent);
    TS_LOG_AT(level, kLogFileSystem, "UNMOUNT-CUT-SERVER path=%s %s", path.c_str(), line.c_str());
  };
  // An id here means that the file was on the server before this upload. Deleting what is there
  // now could remove the user's only server copy, so it is merely noted.
  if (!transfer.item.id.empty()) {
    return note("may_be_cut", -1,
                "-- an overwrite was cut; the server copy may be truncated, left alone "
                "(tessara3#1245)");
  }
  node_.leftovers().TakeFailedPut();  // Dealt with here.
  _FS_FILE_V2 written = item;
  // The id from the upload's answer comes first. After a cut there may be none, and the one fixed
  // when the transfer began stands in.
  if (written.id.empty()) written.id = transfer.server_id;
  if (written.id.empty()) {
    return note("left", -1, "-- cannot locate what the cut PUT wrote (tessara3#1245)");
  }

  const std::string key = written.id;
  _FS_FILE_V2 found;
  const AERROR lookup = LookUpItem(protocol, key, item, &found);
  // Nothing was left behind, so the outcome is noted for the kept copy without a log line.
  if (IsNotFound(lookup)) return tskeep::NoteServer(path, "none", -1, sent);
  const auto leave = [&](long long server_size, const char* why) {
    note("left", server_size,
         string_format("key=%s info=%s size=%lld sent=%lld -- %s, left (tessara3#1245)",
                       key.c_str(), GetAERRORA(lookup), found.size, sent, why));
  };
  // Size 0 alone is not enough: with a modification time it is taken as a real empty file and
  // judged below.
  if (found.size == 0 && found.mtime.empty() && lookup == AERROR::SUCCESS) {
    return note("unknown", -1,
                string_format("key=%s sent=%lld -- the server gave no size or time, cannot tell "
                              "what is left, left alone (tessara3#1248)",
                              key.c_str(), sent));
  }
  // Filled in through WhoseIs by the read below. Any value but 0 is later taken to mean that the
  // complete content arrived.
  unsigned long long whole = 0;
  const auto read = [&] {
    return node_.KnownCopy().WhoseIs(protocol, key, found, std::make_shared<_FS_HANDLE>(), &whole);
  };
  // A failed lookup ends here before anything is judged, with size -1 because found can't be
  // relied on. Anything short of a clear kOurs also leaves the file alone, as it may be somebody
  // else's.
  if (lookup != AERROR::SUCCESS || JudgeContent(protocol, key, &found, read) != Whose::kOurs) {
    return leave(lookup == AERROR::SUCCESS ? found.size : -1, "not clearly this PUT's");
  }
  // Only the answer may have been cut off; and without a kept copy even a part is worth having.
  if (whole || kept_version_ != version_) {
    return leave(found.size, "complete, or the only copy");
  }
  // Reached only for a new file that was found, judged to be ours, not known to be complete, and
  // whose current version lies in the keep folder.
  const AERROR result =
      CallProtocol(protocol, nullptr, [&](char** msg) { return protocol.Delete(&written, msg); });
  const bool deleted = result == AERROR::SUCCESS;
  note(deleted ? "deleted" : "left", found.size,
       string_format("key=%s size=%lld sent=%lld -- the cut PUT's truncated new file: delete %s "
                     "(tessara3#1245)",
                     key.c_str(), found.size, sent, GetAERRORA(result)),
       deleted ? LOGLEVEL::WARNING : LOGLEVEL::ERROR);
}
