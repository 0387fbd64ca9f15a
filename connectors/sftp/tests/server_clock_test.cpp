#include "connectors/sftp/server_clock.h"

#include <gmock/gmock.h>

namespace test {
namespace {

using _FTP::ListedItem;
using _SFTP::ServerClock;

constexpr time_t kHour = 3600, kDay = 24 * kHour;
constexpr auto kMinute = ListedItem::Precision::kMinute;

// A server whose clocks go forward in spring and back in autumn, in days from the first file.
struct Zone {
  int spring, autumn;
  time_t winter_offset;

  time_t OffsetAt(time_t utc) const {
    return winter_offset + (utc >= spring * kDay && utc < autumn * kDay ? kHour : 0);
  }
};

TEST(ServerClock, PlacesHalfAYearOfFilesByFewQuestions) {
  constexpr int kFiles = 2000;
  for (const Zone& zone : {Zone{0, 0, 0},
                           {30, 1000, kHour},
                           {-100, 92, -5 * kHour},
                           {-1, 183, 0},
                           {170, 1000, 5 * kHour + kHour / 2}}) {
    SCOPED_TRACE(zone.spring);
    std::vector<ListedItem> items;
    std::map<std::string, time_t> times;
    for (int n = 0; n < kFiles; ++n) {
      const std::string name = std::to_string(n);
      const time_t utc = times[name] = n * 183 * kDay / kFiles;
      items.push_back(
          {.name = name, .time = (utc + zone.OffsetAt(utc)) / 60 * 60, .precision = kMinute});
    }
    int questions = 0;
    const auto ask = [&](const ListedItem& item) {
      ++questions;
      return std::optional(times.at(item.name));
    };
    ServerClock clock;
    clock.Study(items, ask);
    EXPECT_LE(questions, 11);
    clock.Study(items, ask);
    EXPECT_LE(questions, 11) << "they were placed before";
    int wrong = 0;
    for (const ListedItem& item : items) {
      wrong += (item.time - clock.OffsetAt(item.time)) / 60 != times[item.name] / 60;
    }
    EXPECT_LE(wrong, kFiles / 183) << "but for the day of the change";
  }
}

TEST(ServerClock, AFileThatHasChangedSinceItWasListedTellsNoZone) {
  const std::vector<ListedItem> items = {{.name = "old", .time = kDay, .precision = kMinute},
                                         {.name = "log", .time = 9 * kDay, .precision = kMinute}};
  ServerClock clock;
  clock.Study(items, [](const ListedItem& item) {
    return std::optional(item.time - kHour + (item.name == "log" ? 60 : 0));
  });
  EXPECT_EQ(clock.OffsetAt(9 * kDay), kHour);
}

TEST(ServerClock, AServerThatNoLongerAnswersIsAskedOnceAndAgainForTheNextListing) {
  std::vector<ListedItem> items;
  for (int month = 0; month < 6; ++month)
    items.push_back({.name = "f", .time = month * 30 * kDay, .precision = kMinute});
  ServerClock clock;
  clock.Study({items.back()}, [](const ListedItem& item) { return std::optional(item.time); });
  int questions = 0;
  clock.Study(items, [&](const ListedItem&) {
    ++questions;
    return std::optional<time_t>();
  });
  EXPECT_EQ(questions, 1);
  clock.Study(items, [](const ListedItem& item) {
    return std::optional(item.time - (item.time < 60 * kDay ? kHour : 0));
  });
  EXPECT_EQ(clock.OffsetAt(0), kHour);
}

}  // namespace
}  // namespace test
