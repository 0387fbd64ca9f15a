#include "signin/waiter.h"

#include <QRegularExpression>
#include <QUrl>

#include "common/log.h"
#include "common/masking.h"
#include "common/text.h"
#include "common/trust.h"
#include "signin/log_tag.h"
#include "widgets/controls/flat_loading.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"
#include "widgets/kit/web_address.h"

namespace {

constexpr std::chrono::milliseconds kRound{10};

struct WaiterData : OVUIData {
  explicit WaiterData(Waiter* page) : OVUIData(page), wait(std::make_shared<BrowserWait>(page)) {}

  const std::shared_ptr<BrowserWait> wait;
};

// "next" is an address of its own, with the key to the channel that brings the token.
std::string ForLog(const std::string& address) {
  return QString::fromStdString(MaskUrl(address))
      .replace(QRegularExpression("([?&]next=)[^&]+"), "\\1***")
      .toStdString();
}

FlatLoading* MakeSpinner() {
  auto* loading = form::Make<FlatLoading>("loading");
  loading->setFocusPolicy(Qt::NoFocus);
  loading->setFrameShape(QFrame::NoFrame);
  loading->setSizeAdjustPolicy(QAbstractScrollArea::AdjustToContents);
  loading->setTransformationAnchor(QGraphicsView::NoAnchor);
  loading->setResizeAnchor(QGraphicsView::AnchorViewCenter);
  loading->setViewportUpdateMode(QGraphicsView::FullViewportUpdate);
  loading->MakeTransparent();
  return loading;
}

}  // namespace

BrowserWait::BrowserWait(Waiter* page) : page_(page) {}

void BrowserWait::OpenOnShell(const std::string& address) {
  TS_LOG(DEBUG, kLogAuth, "Open url '%s' on default browser", ForLog(address).c_str());
  QMetaObject::invokeMethod(QCoreApplication::instance(), [self = shared_from_this(), address] {
    if (self->closed_.IsStopped()) return;
    if (MaySendSecretsTo(address)) return OpenWebAddress(QUrl(QString::fromStdString(address)));
    TS_LOG(ERROR, kLogAuth, "The account server is down, or another user's");
    self->Reject();
  });
}

void BrowserWait::Wait(bool (*done)(void*), void* data) {
  std::lock_guard lock(waiting_);
  for (bool closed = closed_.IsStopped(); !closed; closed = closed_.WaitFor(kRound)) {
    if (done && done(data)) return Leave();
  }
}

void BrowserWait::Leave() {
  PostTo(page_, [self = shared_from_this()](Waiter& page) {
    // A page that was closed meanwhile has left already: one more step would take its parent too.
    if (self->closed_.IsStopped()) return;
    self->closed_.Stop();
    emit page.back(FLATBASE_BACK_NONE);
  });
}

void BrowserWait::Reject() {
  if (closed_.IsStopped()) return;
  closed_.Stop();
  QMetaObject::invokeMethod(QCoreApplication::instance(), [page = page_] {
    if (page) emit page->rejected();
  });
}

void BrowserWait::DeleteOrphan() {
  PostTo(page_, [](Waiter& page) {
    if (!page.parent()) page.deleteLater();
  });
}

Waiter::Waiter(QWidget* parent)
    : FlatBaseContent(FLATBASE_NONE, parent), data_(new WaiterData(this)) {
  using namespace form;
  Begin(this, "Waiter", {400, 300});
  setWindowTitle(tr("Wait for authentication"));
  FlatLoading* loading = MakeSpinner();
  Fill(this, Column("verticalLayout", {Column("verticalLayout_2", {loading}, 20)}));
  loading->Ref();
  hide();  // Until a page window takes it, also when its parent is shown later.
  connect(this, &Waiter::rejected, data_, [this] { wait()->closed_.Stop(); });
}

Waiter::~Waiter() {
  const std::shared_ptr<BrowserWait> shared = wait();
  shared->closed_.Stop();
  std::lock_guard lock(shared->waiting_);
}

std::shared_ptr<BrowserWait> Waiter::wait() const { return RecordOf<WaiterData>(data_).wait; }

void Waiter::SetParam(const char* name, const char* value) {
  if (std::string_view(OrEmpty(name)) == "title") setWindowTitle(QString::fromUtf8(value));
}

void Waiter::OpenURL(const char*) {
  if (auto* page = qobject_cast<FlatBaseContent*>(parent())) emit page->move(this);
}

void Waiter::WaitBrowser(bool (*done)(void*), void* data) { wait()->Wait(done, data); }

void Waiter::OpenURLOnShell(const char* address) { wait()->OpenOnShell(OrEmpty(address)); }

void Waiter::closeEvent(QCloseEvent*) {
  wait()->closed_.Stop();
  emit back(FLATBASE_BACK_NONE);
}
