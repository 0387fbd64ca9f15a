// A file's record holds the version that its content was made of. All else that is known of the
// server's copy belongs to the place there, whichever file has the name here by now: an operation
// that may have left something there notes it, and whoever comes next to the place finds it.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "filesystem/base/file_version.h"
#include "filesystem/serverops/sent_content.h"
#include "platform/clock.h"

// All that is known of what may lie at one place.
struct ServerCopy {
  // Whether a look-up has found a version that was known.
  bool IsKnown(const _FS_FILE_V2& found) const;
  // It is ours when it is all or a part of what was sent. Then `whole` is the version of the
  // content that it is as a whole; else 0.
  Whose WhoseIs(IProtocol_V2& protocol, const std::string& id, const _FS_FILE_V2& found,
                const std::shared_ptr<_FS_HANDLE>& handle, unsigned long long* whole,
                ReadBack extent = ReadBack::kAll) const;
  // Whether anything of a content was, but for the one of that version.
  bool HasSent(unsigned long long except = 0) const;
  // Whether `found` may be a part of what was sent of that version.
  bool HasSentMore(unsigned long long version, const _FS_FILE_V2& found) const;
  bool IsThere() const { return !versions.empty() || !sent.empty(); }  // Perhaps.

  std::vector<FileVersion> versions;
  std::vector<SentContent> sent;  // The newest last.
  // The last upload that has arrived, until the server has told of it, or some minutes are over.
  // Its time may be wrong: a clock has been set, or the line broke before the server told it.
  std::optional<SentContent> landed;
  platform::TimePoint landed_until = platform::TimePoint::min();
  bool may_be_taken = false;  // By somebody else's file, which no listing has shown.
  bool is_spared = false;     // That file has outlasted a delete, and nobody has opened it since.
  platform::TimePoint noted_at;  // Zero once it is settled, and only late writes may still come.
  // Until then a server that writes in place may still apply some of what a failed upload has sent.
  platform::TimePoint late_until = platform::TimePoint::min();
};

// What a delete that comes late leaves there.
enum class Spared {
  kOthersWork,
  kAllButSent,       // Also what was known before: only an upload's rest is to go.
  kAllButPartsSent,  // Also an upload that has arrived as a whole.
};

// A place is the server's id of the item, or its folder's id, "/" and the name while there is none.
// Nothing is kept of most places: the listing's word on them will do. Thread-safe; the lock is a
// leaf.
class ServerPlaces {
 public:
  static constexpr std::chrono::minutes kLateWrites{5}, kLandedKept{5};

  static ServerPlaces& Instance();

  // Which spares a question the path. Also lets go of what can no longer come late.
  bool IsEmpty() const;
  ServerCopy KnownAt(const IProtocol_V2& server, const std::string& place) const;
  // Of what a look-up has found, when a late delete comes for `item`. If it is somebody else's, the
  // next file of the name spares it, too.
  // `handle` is for reading it back, which ends when that is closed.
  Whose CheckDelete(IProtocol_V2& server, const _FS_FILE_V2& item, const _FS_FILE_V2& found,
                    Spared spared = Spared::kOthersWork,
                    const std::shared_ptr<_FS_HANDLE>& handle = std::make_shared<_FS_HANDLE>(),
                    ReadBack extent = ReadBack::kAll);

  // An upload has sent this there. Of several attempts with one content the longest and the last
  // count: the server's copy may end where either was cut.
  // `may_come_late`: more of it may be written there yet, whatever lands meanwhile.
  void NoteSent(const IProtocol_V2& server, const std::string& place, SentContent sent,
                bool may_come_late);
  // All of the last one has arrived, which settles what was noted before.
  void NoteLanded(const IProtocol_V2& server, const std::string& place);
  void NoteVersion(const IProtocol_V2& server, const std::string& place, FileVersion version);
  void NoteMayBeTaken(const IProtocol_V2& server, const std::string& place);
  void NoteOpened(const IProtocol_V2& server, const std::string& place);
  // The server has what is known here, or nothing: it was asked at that time, and has the last word
  // on what was noted before, but for what may come late.
  void Settle(const IProtocol_V2& server, const std::string& place,
              platform::TimePoint asked = platform::TimePoint::max());
  // The item has moved, with all below it, or got its id. With `time` that is the server's new time
  // of it, as after a copy; an empty one is untold, and then only the size counts.
  void Move(const IProtocol_V2& server, const std::string& from, const std::string& to,
            const std::string* time = nullptr);
  // A new connector may have the address of one that is gone.
  void Forget(const IProtocol_V2& server);

 private:
  using Key = std::pair<const IProtocol_V2*, std::string>;

  ServerCopy& NoteLocked(const IProtocol_V2& server, const std::string& place);

  static Key KeyOf(const IProtocol_V2& server, const std::string& place);

  mutable std::mutex lock_;
  mutable std::map<Key, ServerCopy> places_;
  mutable platform::TimePoint next_sweep_;
};
