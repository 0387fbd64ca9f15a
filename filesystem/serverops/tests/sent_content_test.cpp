/*
 * Checks how a copy on the server is told apart as ours, the rest of a cut upload, or somebody
 * else's work. In the tests of large files SentContent first hears the pieces of an upload through
 * Note, then gets the whole file in KeepEnd, and only then is compared with what a MemoryServer
 * holds. ServerPlaces gathers such records for each place on a server and hands them out as a
 * ServerCopy, which judges what was found. The last test needs no server: it only compares times
 * that a listing has rounded.
 */
#include "filesystem/serverops/sent_content.h"

#include <gtest/gtest.h>

#include "common/rfc3339.h"
#include "filesystem/serverops/server_places.h"
#include "filesystem/tests/memory_server.h"
#include "tests/support/support.h"

namespace test {
namespace {

// A cache file that is only a string, so that KeepEnd can read it without a disk. Writing fails,
// since the content must stay what the uploads were cut from.
class Text final : public ICacheIO {
 public:
  explicit Text(std::string text) : text_(std::move(text)) {}
  AERROR Read(_READDATA* read) override {
    // At the end of the text copy() gives less than `length`, and `done` says how much: of 8
    // bytes, a read of 10 at offset 5 gets 3. An offset behind the end would throw.
    read->done = text_.copy(read->buffer, read->length, read->offset);
    return AERROR::SUCCESS;
  }
  AERROR Write(_WRITEDATA*) override { return AERROR::FAILED; }

 private:
  const std::string text_;
};

TEST(SentContent, KnowsWhatAnUploadLeavesAfterTheFileHasChanged) {
  constexpr size_t kMiB = 1 << 20;
  const std::string ours = RandomBytes(12 * kMiB + 345);
  const std::string theirs = RandomBytes(ours.size(), 2);
  // Lays `other` over a part of ours. The length stays the same only if it fits: 4 MiB and then 8
  // MiB + 345 zeros make 12 MiB + 345 again.
  const auto with = [&](size_t offset, const std::string& other) {
    return std::string(ours).replace(offset, other.size(), other);
  };
  // `sent` is how far the upload came, `found` what lies on the server. Real bytes may not go
  // beyond what was sent, so 5 MiB found after 3 MiB sent are somebody else's; zeros may, up to
  // the full size.
  const struct {
    const char* what;
    size_t sent;
    std::string found;
    bool is_ours;
  } cases[] = {
      {"all", ours.size(), ours, true},
      {"a part that ends anywhere", 9 * kMiB + 7, ours.substr(0, 6 * kMiB + 3), true},
      {"a short part", 100, ours.substr(0, 99), true},
      {"a part of a complete upload", ours.size(), ours.substr(0, 12 * kMiB + 1), true},
      {"nothing", 0, "", true},
      {"a part and zeros", 4 * kMiB + 9, with(4 * kMiB, std::string(8 * kMiB + 345, '\0')), true},
      {"zeros", 0, std::string(ours.size(), '\0'), true},
      {"a hole", ours.size(), with(11 * kMiB + 9, std::string(30'000, '\0')), true},
      {"a part with a hole", 9 * kMiB,
       with(7 * kMiB + 9, std::string(30'000, '\0')).substr(0, 8 * kMiB), true},
      {"a changed middle", ours.size(), with(5 * kMiB, "x"), false},
      {"a shorter one that ends in zeros, with a changed middle", ours.size(),
       with(5 * kMiB, "x" + std::string(4 * kMiB, '\0')).substr(0, 9 * kMiB), false},
      {"a changed end", ours.size(), with(ours.size() - 1, {char(~ours.back())}), false},
      {"our beginning, another end", ours.size(), ours.substr(0, 6 * kMiB) + "theirs", false},
      {"our beginning, more than was sent", 3 * kMiB, ours.substr(0, 5 * kMiB), false},
      {"a part, another one, zeros", 4 * kMiB,
       with(4 * kMiB, "theirs" + std::string(8 * kMiB + 339, '\0')), false},
      {"a longer one", ours.size(), ours + "x", false},
      {"another of that size", ours.size(), theirs, false},
      {"another short one", ours.size(), "x", false},
  };
  for (const auto& [what, length, found, is_ours] : cases) {
    SentContent sent(ours.size());
    // Pieces of 100,000 bytes, the last one shorter: 9 MiB + 7 makes 95 pieces, the last of 37,191
    // bytes. With a length of 0 nothing is noted at all.
    for (size_t offset = 0; offset < length; offset += 100'000) {
      sent.Note(0, std::string_view(ours).substr(0, std::min<size_t>(length, 10)));  // Again.
      sent.Note(offset,
                std::string_view(ours).substr(offset, std::min<size_t>(100'000, length - offset)));
    }
    // The first bytes were noted once more before each piece. length() must not grow by that: it
    // is how far the upload came, not the sum of the notes.
    ASSERT_EQ(sent.length(), std::ssize(ours.substr(0, length))) << what;
    Text source(ours);
    sent.KeepEnd(source);
    MemoryServer server(kPathIds);
    server.Put("a", found);
    const auto handle = std::make_shared<_FS_HANDLE>();
    bool is_whole = false;
    EXPECT_EQ(sent.Compare(server, server.IdOf("a"), std::ssize(found), handle, &is_whole),
              is_ours ? Whose::kOurs : Whose::kOthers)
        << what;
    // One read fails, and only after the first comparison has had its answer. Content that can't
    // be read must not be called ours, even if it was a moment ago.
    server.Fail(Op::kRead, AERROR::TIMEDOUT);
    if (!is_ours || found.empty()) continue;
    EXPECT_EQ(sent.Compare(server, server.IdOf("a"), std::ssize(found), handle, &is_whole),
              Whose::kUnknown);
  }
}

// On a bad line no attempt comes as far as the one before.
TEST(SentContent, IsKnownByWhatTheLastOfSeveralCutUploadsHasLeft) {
  constexpr size_t kMiB = 1 << 20;
  const std::string ours = RandomBytes(30 * kMiB);
  Text source(ours);
  MemoryServer server(kPathIds);
  ServerPlaces places;
  // Each attempt sends less than the one before, the last nothing. Judged by the last alone,
  // whatever bytes lie there would be somebody else's, so the longer ones must be remembered, too.
  for (const size_t length : {25 * kMiB, 14 * kMiB, 3 * kMiB, size_t{0}}) {
    SentContent sent(ours.size(), 1);
    sent.Note(0, std::string_view(ours).substr(0, length));
    sent.KeepEnd(source);
    places.NoteSent(server, "a", std::move(sent), /*may_come_late=*/true);
  }
  // 24 MiB + 5 can only be left by the first attempt, 2 MiB + 5 by any of the first three.
  for (const size_t left : {24 * kMiB + 5, 2 * kMiB + 5, size_t{0}}) {
    server.Put("a", ours.substr(0, left));
    _FS_FILE_V2 found;
    found.size = left;
    unsigned long long whole = 0;
    const ServerCopy known = places.KnownAt(server, "a");
    const auto handle = std::make_shared<_FS_HANDLE>();
    EXPECT_EQ(known.WhoseIs(server, server.IdOf("a"), found, handle, &whole), Whose::kOurs) << left;
    // Only a complete copy has a version to report. These are beginnings, so it stays 0 although
    // each attempt was given version 1.
    EXPECT_EQ(whole, 0u);
  }
}

// An upload that was ended for the next save may land all the same, and the server then keeps it
// until one of the later ones arrives.
TEST(ServerPlaces, KnowWhatLiesThereHoweverOftenTheFileWasSavedSince) {
  MemoryServer server(kRealIds);
  ServerPlaces places;
  constexpr int kSaves = 100;
  // Counting from 100 keeps each text at 11 characters, from "version 101" to "version 201", so
  // that the size can't tell the saves apart and the content must.
  const auto document = [](int save) { return "version " + std::to_string(100 + save); };
  for (int save = 1; save <= kSaves; ++save) {
    SentContent sent(std::ssize(document(save)), save);
    sent.Note(0, document(save));
    places.NoteSent(server, "a", std::move(sent), /*may_come_late=*/false);
  }
  const auto handle = std::make_shared<_FS_HANDLE>();
  // The first, a middle and the last save, and one that was never noted here and so must be
  // somebody else's.
  for (const int landed : {1, 50, kSaves, kSaves + 1}) {
    server.Put("a", document(landed));
    server.ForgetCalls();
    _FS_FILE_V2 found;
    found.size = std::ssize(document(landed));
    unsigned long long whole = 0;
    const bool is_ours = landed <= kSaves;
    EXPECT_EQ(places.KnownAt(server, "a").WhoseIs(server, server.IdOf("a"), found, handle, &whole),
              is_ours ? Whose::kOurs : Whose::kOthers);
    // The number that the matching SentContent was created with, so this also shows that the right
    // one of the 100 was found.
    EXPECT_EQ(whole, is_ours ? landed : 0);
    EXPECT_EQ(server.Count(Op::kRead), 1) << "the copy is read once for all of them";
  }
}

// Of a cut upload zeros may be left; of one that has landed, nothing but all of it.
TEST(ServerPlaces, KnowWhatHasLandedAsAWholeOnly) {
  MemoryServer server(kPathIds);
  ServerPlaces places;
  server.Put("a", "landed");
  const std::string id = server.IdOf("a");
  const auto send = [&](std::string_view text, unsigned version) {
    SentContent sent(std::ssize(text), version);
    sent.Note(0, text);
    places.NoteSent(server, id, std::move(sent), /*may_come_late=*/false);
  };
  const auto whose = [&](Spared spared) {
    _FS_FILE_V2 item, found;
    item.id = id;
    EXPECT_EQ(server.GetFileInfo(id.c_str(), &found, nullptr), AERROR::SUCCESS);
    return places.CheckDelete(server, item, found, spared);
  };
  send("landed", 1);
  places.NoteLanded(server, id);
  EXPECT_EQ(whose(Spared::kOthersWork), Whose::kOurs);
  // As many zeros as "landed" has letters. Before NoteLanded they could have been the rest of a
  // cut upload; now they can't.
  server.Put("a", std::string(6, '\0'));
  EXPECT_EQ(whose(Spared::kOthersWork), Whose::kOthers);
  server.Put("a", "landed");
  // The server still has "landed", a version known here, but not what was sent last. With
  // kAllButSent that is no reason to delete it.
  send("another", 2);
  EXPECT_EQ(whose(Spared::kAllButSent), Whose::kToStay) << "only the other's rest may go";
}

// Thousands of files may be copied to a server, and never opened again.
TEST(ServerPlaces, DontRememberForEverWhatHasLanded) {
  MemoryServer server(kPathIds);
  ServerPlaces places;
  for (const unsigned version : {1, 2, 3}) {
    SentContent sent(3, version);
    sent.Note(0, "one");
    places.NoteSent(server, "a", sent, /*may_come_late=*/false);
    places.NoteLanded(server, "a");
    EXPECT_TRUE(places.KnownAt(server, "a").landed);
    EXPECT_FALSE(places.KnownAt(server, "a").IsThere()) << "nothing of it can come late";
  }
  // Nothing else is called in between: the time alone must empty the record.
  platform::AdvanceClockForTest(ServerPlaces::kLandedKept);
  EXPECT_TRUE(places.IsEmpty());
}

// As `ls` tells them.
TEST(ServerCopy, IsKnownByAListedDayOnlyIfTheFileIsOld) {
  constexpr time_t kMinute = 60, kQuarterHour = 15 * kMinute, kHour = 60 * kMinute,
                   kDay = 24 * kHour;
  const time_t now = time(nullptr);
  // The division cuts off the time of day, so this is 23:59 UTC. 15 hours earlier is 08:59 of the
  // same day and matches.
  const time_t last_year = (now / kDay - 365) * kDay - kMinute;      // The end of a day.
  // Time zones differ by whole quarter hours, so a day may end at any of them: at 10:07 this gives
  // 09:59.
  const time_t today = now / kQuarterHour * kQuarterHour - kMinute;  // Of another time zone's.
  const struct {
    const char* what;
    time_t listed, found;
    bool is_known;
  } cases[] = {
      {"that day's morning", last_year, last_year - 15 * kHour, true},
      {"two days later", last_year, last_year + 2 * kDay, false},
      {"saved today over a file of last year", last_year, now, false},
      {"saved again 6 minutes later", today, today + 6 * kMinute, false},
      {"saved some hours before", today, today - 5 * kHour, false},
  };
  for (const auto& [what, listed, found, is_known] : cases) {
    // The size is 3 on both sides, so that only the times decide.
    const ServerCopy copy{
        .versions = {{.size = 3, .mtime = TimeToRFC3339(listed), .is_rounded = true}}};
    _FS_FILE_V2 item;
    item.size = 3;
    item.mtime = TimeToRFC3339(found);
    EXPECT_EQ(copy.IsKnown(item), is_known) << what;
  }
}

}  // namespace
}  // namespace test
