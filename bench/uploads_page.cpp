// Measures the uploads page under ten thousand uploads, in the real window with scripted events:
//   tests/support/sandbox build/tests/bench_uploads_page
// The event loop's turns are timed by its thread's processor time, drawing included, so the figures
// hold on a busy machine too.
#include <QCoreApplication>
#include <QQuickItem>
#include <ctime>
#include <deque>

#include "ui/screens/uploads/uploads_page_model.h"
#include "ui/tests/window_test.h"
#include "ui/uploads/tests/upload_events.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using namespace ui;

constexpr int kFiles = 10'000;
constexpr Duration kSpread = 5s;

double ProcessorMs() {
  timespec used;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
  return used.tv_sec * 1e3 + used.tv_nsec / 1e6;
}

class UploadsPage : public WindowTest {
 protected:
  void SetUp() override {
    const UploadsPageModel::Needs needs{
        uploads_, spool_,         {transfers_}, drives_, shell_.windowActive,
        l10n_,    shell_.dialogs, desktop_};
    shell_.pages[NavDestination::uploading] = {"uploads/UploadsPage.qml", [this, needs] {
                                                 auto page =
                                                     std::make_shared<UploadsPageModel>(needs);
                                                 page_ = page.get();
                                                 return page;
                                               }};
    shell_.navigation.set(NavDestination::uploading);
    shell_.signedIn.set(true);
    open().resize(1280, 800);
    list_ = driver_->wait("uploads.page").findChild<QQuickItem*>("uploads.list");
    uploads_.watch(&uploads_, [this] {
      shell_.activeUploads.set(uploads_.state().activeCount());
      last_second_.push_back(time_.elapsed());
      while (last_second_.back() - last_second_.front() >= 1s) last_second_.pop_front();
      most_publications_ = std::max(most_publications_, last_second_.size());
    });
  }

  // Runs `start` and then the loop, until `done` and the frame after that.
  void Measure(const char* what, const std::function<void()>& start,
               const std::function<bool()>& done) {
    last_second_.clear();
    most_publications_ = 0;
    double longest = 0;
    int most_rows = 0;
    const Duration began = time_.elapsed();
    const double before = ProcessorMs();
    const auto turn = [&](const std::function<void()>& work) {
      const double from = ProcessorMs();
      work();
      const auto* const content = list_->property("contentItem").value<QQuickItem*>();
      most_rows = std::max(most_rows, content->childItems().size());
      QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
      longest = std::max(longest, ProcessorMs() - from);
    };
    turn(start);
    while (!done()) turn([] { QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents); });
    const Duration took = time_.elapsed() - began;
    turn([this] { driver_->flush(); });
    printf(
        "%-24s %5lld ms, %4.0f of processor time; longest turn %3.0f ms; at most %zu "
        "publications a second, %d row objects\n",
        what, static_cast<long long>(took.count()), ProcessorMs() - before, longest,
        most_publications_, most_rows);
  }

  // One call of `send` for each file, evenly over `kSpread`.
  void MeasureEvents(const char* what, const std::function<void(const std::string&)>& send) {
    int sent = 0;
    const Duration began = time_.elapsed();
    const Timer feed = time_.every(2ms, [&] {
      const int due = std::min<int>(kFiles, kFiles * (time_.elapsed() - began) / kSpread);
      // What has piled up while other programs had the processor is not this loop's doing.
      for (int burst = 0; sent < due && burst < 100; ++burst)
        send("docs/" + std::to_string(sent++));
    });
    Measure(
        what, [] {}, [&] { return sent == kFiles; });
  }

  void MeasureUploads(bool expanded) {
    if (expanded) page_->toggleWaiting();
    MeasureEvents("begins", [this](const std::string& name) { service_.begin(name); });
    MeasureEvents("ends", [this](const std::string& name) {
      service_.progress(name, 1, 2);
      service_.finish(name);
    });
    Measure(
        "until the list is empty", [] {}, [this] { return uploads_.state().items.empty(); });
    bool over = false;
    const Timer second = time_.after(1s, [&] { over = true; });
    Measure(
        "idle", [] {}, [&] { return over; });
  }

  SystemClock time_;
  UploadEvents service_;
  FakeAgentChannel agent_;
  const Value<AsyncValue<std::vector<Drive>>> drives_{AsyncValue<std::vector<Drive>>::data(
      {Drive{.name = "Work", .type = "dav", .mountPath = UploadEvents::kMount}})};
  UploadsController uploads_{{time_, service_, &agent_, [](const UploadItem&) { return true; }}};
  SpoolController spool_{{time_, QString()}, [] { return readyTask(false); }};
  const Value<BrowseTransferState> transfers_;
  UploadsPageModel* page_ = nullptr;
  QQuickItem* list_ = nullptr;
  std::deque<Duration> last_second_;
  size_t most_publications_ = 0;
};

TEST_F(UploadsPage, WaitingRowsCollapsed) { MeasureUploads(false); }
TEST_F(UploadsPage, WaitingRowsExpanded) { MeasureUploads(true); }

TEST_F(UploadsPage, FailedRows) {
  MeasureEvents("failures", [this](const std::string& name) { service_.fail(name); });
  Measure(
      "their last publication", [] {},
      [this] { return uploads_.state().failed().size() == kFiles; });
  Measure(
      "select all", [this] { page_->toggleAll(); }, [] { return true; });
  // An agent that answers at once leaves the loop the least room.
  agent_.onSend = [this](const JsonObject& command) {
    service_.begin(command.TextAt("data/id"));
    return readyTask(reply(0));
  };
  Measure(
      "retry all", [this] { page_->retryMany(); },
      [this] { return uploads_.state().batchTotal == 0; });
}

}  // namespace
}  // namespace test
