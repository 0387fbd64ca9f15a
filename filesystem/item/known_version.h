// What a node knows of its item: what programs see of it, and which version the server has.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "filesystem/base/file_version.h"
#include "filesystem/base/server_traits.h"
#include "filesystem/item/item_record.h"

// A version is known by its size and time, which the server has told last as `server_size` and
// `server_mtime`, and by its id where items keep theirs. What the server tells next is the same one
// if these are equal; that a time looks older says nothing. But a time may be told inexactly, or
// change, while the version stays:
//
// - Listings of FTP and SFTP cut it to the minute, by a clock that may be an hour off. It stands
//   for any time of that minute until a look-up tells the exact one. If the minute was over by
//   then, whoever saves later gives the file another one: so listings tell of this version, too.
// - What they keep as the time of an upload is assumed, and may be a second off, until then.
// - The server may be about to give the file another time: one that it was asked for, or its own
//   where a move copies. Until the new one shows, both are the same version.
//
// Programs see `size` and `mtime`: the server's, or what has been made here since. A listed time
// they go on seeing when the exact one is known, as to them the file has not changed.
//
// A plain value: it has no lock, knows no node and asks nobody. `modified` says that the file has
// changes which the server hasn't got; these have times of their own.
class KnownVersion : public _FS_FILE_EXT {
 public:
  explicit KnownVersion(ServerTraits server) : server_(server) {}
  KnownVersion(ServerTraits server, const _FS_FILE_V2& listed);

  // ---- The same or another? ----

  // Whether an answer tells of another than the server did last, whatever was changed here since.
  bool IsOther(const _FS_FILE_V2& answer) const { return !IsSame(answer, false); }
  // The same for a listing's record, whose time may be rounded.
  bool IsListedAsOther(const _FS_FILE_V2& listed) const { return !IsSame(listed, true); }
  // Whether the server tells of other content or times than programs see.
  bool DiffersFrom(const _FS_FILE_V2& reported) const;
  // The one that the server has told of last; with a second time while that is expected.
  std::vector<FileVersion> Versions() const;
  // Size and time as listings tell them, for a comparison with what they tell of other files.
  std::pair<long long, std::string> AsListed() const;
  bool IsTimeRounded() const { return time_.is_rounded; }
  bool IsTimeExpected() const { return time_.is_expected; }
  // Whether a listing that tells the same size and time, as cut to the minute or the day, must be
  // of this version.
  bool IsToldByListings() const { return time_.is_past && !time_.is_rounded; }

  // ---- What the server tells ----

  // All but the id, the name and the parent.
  void Take(const _FS_FILE_V2& reported, bool is_listed = false);
  // Those times that it tells.
  void TakeTimes(const _FS_FILE_V2& reported, bool modified = false);
  // In answer to a look-up; false if that is another version. `had_content`: bytes were cached
  // before the question. `is_new`: nothing has changed since.
  bool TakeAnswer(const _FS_FILE_V2& found, bool had_content, bool is_new, bool modified);
  // In answer to our own upload.
  void TakeUpload(const _FS_FILE_V2& uploaded);
  // In answer to our own rename or move. It may have taken somebody else's version along: then this
  // is false, and the next upload is not to replace it.
  bool TakeMove(const _FS_FILE_V2& moved, bool keeps_times, bool modified);
  void TakeContext(const _FS_FILE_V2& moved);
  // A look-up has told of it just now, when its minute was over or not: only whoever saves after
  // that minute is sure to give the file another time in listings.
  void NotePast(bool is_past) { time_.is_past = is_past; }
  // The next upload is to replace that item, none of whose bytes are this file's.
  void TakeOver(const _FS_FILE_EXT& replaced);
  // In a listing. Its time alone may be no news, or leave to a look-up whether it is any.
  enum class News { kNone, kInDoubt, kToTake };
  News TakeListedTime(const _FS_FILE_V2& listed);
  // Has programs see the time of another version, of which nothing else is taken. False if it is
  // none, or one from before our own save.
  bool ShowTimeOfOther(const _FS_FILE_V2& reported);

  // The server is about to give the file this time, or has done so unheard. Without a text it
  // chooses one, as after a move that copies.
  void ExpectTime(const std::string& time);
  void ForgetExpectedTime() { time_.is_expected = false; }
  void TakeExpectedTime(const _FS_FILE_V2& reported, bool modified);  // If it is that.

 private:
  friend class StoredItem;
  struct TimeNotes {           // On `server_mtime`.
    bool is_rounded = false;   // It is a listing's.
    bool is_former = false;    // And also that of a version which programs may have opened.
    bool is_assumed = false;   // It is our upload's, and no look-up has told of it since.
    bool is_expected = false;  // It is to become `expected_mtime_`.
    bool is_past = false;      // See NotePast.
  };

  bool IsFolder() const { return attr & kAttrFolder; }
  bool IsRounded(const _FS_FILE_V2& listed) const;
  bool IsSame(const _FS_FILE_V2& reported, bool is_listed) const;
  FileVersion Last() const;
  void CorrectAssumedTime(const _FS_FILE_V2& found, bool modified);

  ServerTraits server_;
  TimeNotes time_;
  std::string expected_mtime_;
};
