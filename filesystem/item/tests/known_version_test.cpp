#include "filesystem/item/known_version.h"

#include <gtest/gtest.h>

namespace {

constexpr ServerTraits kFtp{.ids_are_paths = true, .lists_rounded_times = true};
constexpr ServerTraits kCloud{};

std::string At(const std::string& time) { return "2024-05-01T" + time + "Z"; }

_FS_FILE_V2 File(const char* time, long long size = 3, const char* id = "/a") {
  _FS_FILE_V2 item;
  item.id = id;
  item.attr = kAttrFile;
  item.size = size;
  item.mtime = At(time);
  return item;
}

bool Confirms(KnownVersion& version, const _FS_FILE_V2& found, bool modified = false) {
  return version.TakeAnswer(found, /*had_content=*/false, /*is_new=*/true, modified);
}

// All of a file that was saved at 10:31:42.
enum Known { kListed, kLookedUp, kUploaded, kConfirmed };

KnownVersion Make(ServerTraits server, Known known) {
  const _FS_FILE_V2 exact = File("10:31:42");
  KnownVersion version(server, server.lists_rounded_times ? File("10:31:00") : exact);
  if (known == kUploaded || known == kConfirmed) version.TakeUpload(exact);
  if (known == kLookedUp || known == kConfirmed) {
    EXPECT_TRUE(Confirms(version, exact));
  }
  return version;
}

TEST(KnownVersion, IsToldFromOthersAsExactlyAsTheServerTellsTimes) {
  const struct {
    const char* what;
    ServerTraits server;
    Known known;
    _FS_FILE_V2 told;
    bool same, same_if_listed;
  } cases[] = {
      {"a backup with its old time", kCloud, kListed, File("09:00:00"), false, false},
      {"of another length", kCloud, kListed, File("10:31:42", 4), false, false},
      {"another file of that name", kCloud, kListed, File("10:31:42", 3, "b"), false, false},
      {"a second later, where times are exact", kCloud, kUploaded, File("10:31:43"), false, false},

      {"its path in capitals", kFtp, kListed, File("10:31:00", 3, "/A"), true, true},
      {"a second of the listed minute", kFtp, kListed, File("10:31:42"), true, true},
      {"of the next minute", kFtp, kListed, File("10:32:00"), false, false},
      {"listed, or saved on the full minute", kFtp, kLookedUp, File("10:31:00"), false, true},
      {"listed by a clock an hour off", kFtp, kLookedUp, File("11:31:00"), false, true},
      {"saved again a second later", kFtp, kLookedUp, File("10:31:43"), false, false},

      {"stored a second later than assumed", kFtp, kUploaded, File("10:31:43"), true, true},
      {"two seconds later", kFtp, kUploaded, File("10:31:44"), false, false},
      {"a second later than confirmed", kFtp, kConfirmed, File("10:31:43"), false, false},
  };
  for (const auto& [what, server, known, told, same, same_if_listed] : cases) {
    const KnownVersion version = Make(server, known);
    EXPECT_EQ(!version.IsOther(told), same) << what;
    EXPECT_EQ(!version.IsListedAsOther(told), same_if_listed) << what;
  }
}

TEST(KnownVersion, StaysTheSameUnderATimeThatIsExpected) {
  const std::string chosen_there;
  const struct {
    const char* what;
    std::string expected;
    _FS_FILE_V2 found;
    bool modified, same, still_expected;
  } cases[] = {
      {"not given yet", At("12:00:00"), File("10:31:42"), false, true, true},
      {"given", At("12:00:00"), File("12:00:00"), false, true, false},
      {"given to a file with changes", At("12:00:00"), File("12:00:00"), true, true, false},
      {"somebody's save", At("12:00:00"), File("11:00:00"), false, false, false},
      {"moved by copying", chosen_there, File("11:00:00"), false, true, false},
      {"moved, and saved by somebody", chosen_there, File("11:00:00", 4), false, false, false},
      {"the server's former file", chosen_there, File("11:00:00", 4), true, false, true},
  };
  for (const auto& [what, expected, found, modified, same, still_expected] : cases) {
    KnownVersion version = Make(kCloud, kListed);
    version.ExpectTime(expected);
    EXPECT_EQ(Confirms(version, found, modified), same) << what;
    EXPECT_EQ(version.IsTimeExpected(), still_expected) << what;
    EXPECT_EQ(version.mtime == found.mtime, same && !modified) << what;
    EXPECT_TRUE(version.IsOther(File("13:00:00"))) << what;
  }
}

TEST(KnownVersion, ShowsTheListedTimeUntilThatMisleads) {
  using News = KnownVersion::News;
  const struct {
    const char* what;
    Known known;
    _FS_FILE_V2 listed;
    News news;
    const char* shown;        // Now.
    const char* shown_later;  // When a look-up has told that it was saved at 10:31:50.
  } cases[] = {
      {"listed again", kListed, File("10:31:00"), News::kNone, "10:31:00", "10:31:00"},
      {"longer in the same minute", kListed, File("10:31:00", 4), News::kToTake, "10:31:00",
       "10:31:00"},
      {"longer than a program knows it", kLookedUp, File("10:31:00", 4), News::kToTake, "10:31:00",
       "10:31:50"},
      {"saved later", kLookedUp, File("10:40:00"), News::kInDoubt, "10:40:00", nullptr},
      {"listed by a clock an hour off", kLookedUp, File("11:31:00"), News::kInDoubt, "10:31:00",
       nullptr},
  };
  for (const auto& [what, known, listed, news, shown, shown_later] : cases) {
    KnownVersion version = Make(kFtp, known);
    EXPECT_EQ(version.TakeListedTime(listed), news) << what;
    if (news == News::kToTake) version.Take(listed, /*is_listed=*/true);
    EXPECT_EQ(version.mtime, At(shown)) << what;
    if (!shown_later) continue;
    EXPECT_TRUE(Confirms(version, File("10:31:50", listed.size))) << what;
    EXPECT_EQ(version.mtime, At(shown_later)) << what;
  }
}

}  // namespace
