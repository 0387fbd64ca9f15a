// Prints what the browser costs, in a real window and against real servers on loopback.
//
//   tests/support/sandbox build/tests/browse_bench
#include <sys/stat.h>

#include <QElapsedTimer>
#include <QQuickWindow>
#include <QTimer>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "common/text.h"
#include "ui/screens/browse/tests/page_fixture.h"

namespace ui {
namespace {

using ::test::await;

long long milliseconds(const std::function<void()>& work) {
  QElapsedTimer timer;
  timer.start();
  work();
  return timer.elapsed();
}

long long medianOfThree(const std::function<long long()>& measure) {
  std::array times = {measure(), measure(), measure()};
  std::ranges::sort(times);
  return times[1];
}

long long residentMegabytes() {
  long long size = 0, pages = 0;
  std::ifstream("/proc/self/statm") >> size >> pages;
  return pages * getpagesize() / 1000000;
}

qint64 threadMilliseconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return time.tv_sec * 1000 + time.tv_nsec / 1000000;
}

// The longest time for which the event loop stands while this lives, and the longest for which it
// works: on a busy machine the two differ.
struct StallMeter {
  StallMeter() {
    QObject::connect(&tick, &QTimer::timeout, [this] {
      longest = qMax(longest, since.restart());
      const qint64 before = std::exchange(worked, threadMilliseconds());
      longestWork = qMax(longestWork, worked - before);
    });
    since.start();
    tick.start(1);
  }

  QTimer tick;
  QElapsedTimer since;
  qint64 longest = 0, longestWork = 0, worked = threadMilliseconds();
};

class Measure : public BrowsePageTest {
 protected:
  void runUntil(const std::function<bool()>& condition) {
    ASSERT_TRUE(::test::RunUntil(condition, std::chrono::minutes(10)));
  }
  void upload(const QString& guid, const QStringList& files, const QStringList& folders) {
    const BrowseUploadPlan plan = await(transfers_.planUploads(guid, "", "", files, folders));
    await(transfers_.startUploads(plan, BrowseConflictChoice::skip));
    runUntil([&] { return transfers_.activeCount().state() == 0; });
  }

  BrowseController& browser_ = host_.browser.controller;
  BrowseTransferController& transfers_ = host_.browser.transfers;
};

TEST_F(Measure, TransfersBesideCurl) {
  const std::string source = local_ / "file", copy = downloads_ / "file";
  ::test::WriteFile(source, ::test::RandomBytes(256 << 20));
  for (const Remote::Kind kind : {Remote::Kind::kWebDav, Remote::Kind::kFtp, Remote::Kind::kSftp}) {
    const Remote remote(kind);
    const std::string name = testing::PrintToString(kind);
    const QString guid = addDrive(name, remote.storage->Drive());
    await(browser_.openDrive(guid));
    std::string url = JsonObject(remote.storage->Drive().sign_in).TextAt("values/url/value");
    replace_all(url, " ", "%20");
    const std::string curl = "curl -fsk -u peer:" + remote.storage->Secret() + " " + url + "/file ";
    const auto time = [](const std::string& target, const std::function<void()>& transfer) {
      return medianOfThree([&] {
        std::filesystem::remove(target);
        const long long taken = milliseconds(transfer);
        EXPECT_EQ(std::filesystem::file_size(target), 256u << 20);
        return taken;
      });
    };
    const auto curl_up = time(remote / "file", [&] { ::test::Shell(curl + "-T " + source); });
    const auto up = time(remote / "file", [&] { upload(guid, {source.c_str()}, {}); });
    const auto curl_down = time(copy, [&] { ::test::Shell(curl + "-o " + copy); });
    const auto down = time(copy, [&] {
      await(transfers_.downloadEntries(guid, "", browser_.value().entries));
      runUntil([&] { return transfers_.activeCount().state() == 0; });
    });
    transfers_.dismissFinishedDownloads();
    printf("%-6s 256 MiB up %lld ms (curl %lld), down %lld ms (curl %lld)\n", name.c_str(), up,
           curl_up, down, curl_down);
  }
}

TEST_F(Measure, AFolderOfAHundredThousand) {
  const Remote remote(Remote::Kind::kWebDav);
  for (int i = 0; i < 100000; ++i) {
    mknod((remote / ("Photo " + std::to_string(i * 7919 % 100003) + ".jpg")).c_str(),
          S_IFREG | 0644, 0);
  }
  const QString guid = addDrive("Huge", remote.storage->Drive());
  const long long memory = residentMegabytes();
  QElapsedTimer since_start;
  qint64 first_chunk = -1, first_rows = -1, last_chunk = 0;
  const QObject listener;
  QObject::connect(&host_.browser.events, &TsbrEvents::chunk, &listener, [&] {
    last_chunk = since_start.elapsed();
    if (first_chunk < 0) first_chunk = last_chunk;
  });
  QObject::connect(&ui_.window(), &QQuickWindow::frameSwapped, &listener, [&] {
    if (first_rows < 0 && !browser_.value().entries.isEmpty()) first_rows = since_start.elapsed();
  });
  const StallMeter loop;
  since_start.start();
  spawn(browser_.openDrive(guid));
  runUntil([&] { return !browser_.value().isLoading; });
  printf(
      "chunks from %lld to %lld ms, first rows at %lld, all at %lld; longest stall %lld ms (work "
      "%lld); %lld "
      "MB\n",
      first_chunk, last_chunk, first_rows, since_start.elapsed(), loop.longest, loop.longestWork,
      residentMegabytes() - memory);

  const std::pair<const char*, std::function<void()>> steps[] = {
      {"sort by time",
       [&] { browser_.setSort(BrowserSortField::modified, SortDirection::ascending); }},
      {"sort by name",
       [&] { browser_.setSort(BrowserSortField::name, SortDirection::descending); }},
      {"filter", [&] { browser_.setFilter("o 1"); }},
      {"no filter", [&] { browser_.setFilter(""); }},
      {"select all", [&] { browser_.selectAll(); }}};
  for (const auto& [name, step] : steps) printf("%s %lld ms\n", name, milliseconds(step));
  printf("%d live rows\n", rows().size());
}

TEST_F(Measure, AQueueOfTenThousand) {
  const Remote remote(Remote::Kind::kFolder);
  for (int i = 0; i < 10000; ++i) ::test::WriteFile(local_ / ("many/" + std::to_string(i)), "x");
  const QString guid = addDrive("Many", remote.storage->Drive());
  openDrive(guid);
  const StallMeter loop;
  const long long taken = milliseconds([&] { upload(guid, {}, {(local_ / "many").c_str()}); });
  printf("10,000 uploads %lld ms, longest stall %lld ms (work %lld)\n", taken, loop.longest,
         loop.longestWork);
}

}  // namespace
}  // namespace ui
