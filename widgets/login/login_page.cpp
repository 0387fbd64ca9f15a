#include "widgets/login/login_page.h"

#include <QApplication>
#include <QCheckBox>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMovie>
#include <QPushButton>
#include <QThreadPool>
#include <memory>

#include "agent/tscore/tscore.h"
#include "common/guarded.h"
#include "common/stop_signal.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/frame/flat_ui.h"
#include "widgets/kit/gui_thread.h"
#include "widgets/log_tag.h"
#include "widgets/login/login_form.h"
#include "widgets/login/remembered_login.h"

using namespace std::chrono_literals;

namespace {

// One sign-in, shared by the page and its task on the pool.
struct Attempt {
  void Run() {
    AERROR result = AERROR::FAILED;
    RunGuarded(kLogWidgets, "Login", [&] { result = SignIn(); });
    const bool cancelled = cancel.IsStopped();
    if (!cancelled && keep && result == AERROR::SUCCESS) RememberSession(core->EncodeToken());
    if (!cancelled) PostTo(page, [result](OVLogin& page) { emit page.login(result); });
    if (cancelled || result != AERROR::SUCCESS)
      PostTo(page, [](OVLogin& page) { emit page.processing(true); });
    finished.Stop();
  }

  AERROR SignIn() {
    RememberAttempt(email, keep);
    const AERROR result = core->Login(email, password);
    if (result != AERROR::AUTH_WAIT_FOR_APPROVAL) return result;
    PostTo(page, [](OVLogin& page) { emit page.tfa_state(true); });
    const bool approved = AwaitApproval();
    PostTo(page, [](OVLogin& page) { emit page.tfa_state(false); });
    return approved ? AERROR::SUCCESS : result;
  }

  bool AwaitApproval() {
    for (auto rounds = limit / interval; rounds > 0 && !cancel.WaitFor(interval); --rounds) {
      if (!core->IsActivatedDevice()) continue;
      if (cancel.IsStopped()) break;
      core->MoveTempTokenToToken();
      return true;
    }
    return false;
  }

  QPointer<OVLogin> page;
  TSCore* core;
  std::string email, password;
  bool keep;
  std::chrono::milliseconds interval, limit;
  StopSignal cancel, finished;
};

// Says so, and returns true, when the field is empty.
bool Missing(QLineEdit* field, const QString& complaint) {
  if (!field->text().isEmpty()) return false;
  const QPointer guarded(field);
  OVMessageBox::Error(QApplication::tr("Login"), complaint, QDialogButtonBox::Ok, nullptr);
  if (guarded) guarded->setFocus();
  return true;
}

}  // namespace

struct OVLoginData : OVUIData, Ui_OVLogin {
  OVLoginData(QObject* page, FlatUI* ui) : OVUIData(page), ui(ui) {}

  QPixmap logo_image;
  QPointer<QMovie> movie;
  int resting_frame = 0;
  TSCore* core = nullptr;
  FlatUI* const ui;
  std::shared_ptr<Attempt> attempt;  // The last one.
  bool awaiting_approval = false;
  QString saved_caption;
  std::chrono::milliseconds approval_interval = 3s, approval_limit = 180s;
};

OVLogin::OVLogin(FlatUI* ui)
    : FlatBaseContent(FLATBASE_NONE, ui), data_(new OVLoginData(this, ui)) {
  d().setupUi(this);
  Retranslate();
  connect(d().login, &QPushButton::clicked, this, &OVLogin::OnLogin);
  connect(d().cancelButton, &QPushButton::clicked, this, &OVLogin::cancel);
  connect(this, &OVLogin::processing, this, &OVLogin::OnProcessing);
  connect(this, &OVLogin::tfa_state, this, &OVLogin::OnApprovalWait);
  for (QPushButton* button : d().social) {
    connect(button, &QPushButton::clicked, data_,
            [this, button] { OnSocialButton(button->objectName()); });
  }
  d().email->installEventFilter(this);
  d().password->installEventFilter(this);
}

OVLogin::~OVLogin() {
  if (!d().attempt) return;
  d().attempt->cancel.Stop();
  d().attempt->finished.WaitFor(5s);
}

OVLoginData& OVLogin::d() const { return RecordOf<OVLoginData>(data_); }

void OVLogin::Retranslate() {
  d().retranslateUi();
  setWindowTitle(tr("Login"));
  if (d().awaiting_approval) {
    d().saved_caption = d().login->text();
    d().login->setText(tr("Cancel 2FA"));
  }
}

void OVLogin::SetTSCore(TSCore* core) {
  d().core = core;
  const RememberedLogin remembered = ReadRememberedLogin();
  if (remembered.email) SetEmail(QString::fromStdString(*remembered.email));
  if (remembered.keep) SetRememberLogin(*remembered.keep);
}

void OVLogin::SetApprovalWait(std::chrono::milliseconds interval, std::chrono::milliseconds limit) {
  d().approval_interval = std::max(interval, 1ms);
  d().approval_limit = limit;
}

void OVLogin::SetIcon(const QPixmap& pixmap, QMovie* movie, int frame) {
  d().logo_image = pixmap;
  d().movie = movie;
  d().resting_frame = frame;
  LoadLogo();
}

void OVLogin::LoadLogo() {
  d().logo_gif->setVisible(d().movie);
  if (QMovie* movie = d().movie) {
    d().logo_gif->setMovie(movie);
    d().logo_gif->setFixedSize(64, 64);
    if (movie->state() != QMovie::Running) movie->jumpToFrame(d().resting_frame);
  }
  if (d().logo_image.isNull()) return;
  layout()->activate();
  d().logo->setPixmap(
      d().logo_image.scaled(d().logo->size(), Qt::KeepAspectRatio, Qt::SmoothTransformation));
}

void OVLogin::StartGIF() {
  if (d().movie) d().movie->start();
}

void OVLogin::StopGIF() {
  if (!d().movie) return;
  d().movie->stop();
  d().movie->jumpToFrame(d().resting_frame);
}

bool OVLogin::RememberLogin() const { return d().remember->isChecked(); }

void OVLogin::SetRememberLogin(bool remember) { d().remember->setChecked(remember); }

void OVLogin::SetEmail(QString email) { d().email->setText(email); }

void OVLogin::OnLogin() {
  if (d().awaiting_approval) {
    if (d().attempt) d().attempt->cancel.Stop();
    d().login->setEnabled(false);
    return;
  }
  if (Missing(d().email, QApplication::tr("Email address required to login"))) return;
  if (Missing(d().password, QApplication::tr("Proper password required to login"))) return;
  if (!d().core || !d().ui) {
    emit login(AERROR::FAILED);
    return;
  }

  emit processing(false);
  d().attempt.reset(new Attempt{.page = this,
                                .core = d().core,
                                .email = d().email->text().toStdString(),
                                .password = d().password->text().toStdString(),
                                .keep = RememberLogin(),
                                .interval = d().approval_interval,
                                .limit = d().approval_limit});
  d().ui->run(QThreadPool::globalInstance(), [attempt = d().attempt] { attempt->Run(); });
}

void OVLogin::OnProcessing(bool enable_control) {
  for (QWidget* control :
       std::initializer_list<QWidget*>{d().email, d().password, d().login, d().remember})
    control->setEnabled(enable_control);
  for (QPushButton* button : d().social) button->setEnabled(enable_control);
  if (!enable_control) return StartGIF();
  d().email->setFocus();
  StopGIF();
}

void OVLogin::OnSocialButton(const QString& provider) {
  emit processing(false);
  const QPointer self(this);
  bool taken = false;
  emit oauth(provider, &taken);
  if (self && !taken) emit processing(true);
}

void OVLogin::OnApprovalWait(bool waiting) {
  if (waiting == std::exchange(d().awaiting_approval, waiting)) return;
  if (waiting) d().saved_caption = d().login->text();
  d().login->setText(waiting ? tr("Cancel 2FA") : d().saved_caption);
  d().login->setEnabled(waiting || d().email->isEnabled());
}

bool OVLogin::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() != QEvent::KeyPress || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Return)
    return FlatBaseContent::eventFilter(watched, event);
  emit d().login->clicked();
  return true;
}

void OVLogin::resizeEvent(QResizeEvent*) { LoadLogo(); }

void OVLogin::showEvent(QShowEvent*) {
  if (!d().email->text().isEmpty()) d().password->setFocus();
}

void OVLogin::changeEvent(QEvent* event) {
  if (event->type() == QEvent::LanguageChange) Retranslate();
  FlatBaseContent::changeEvent(event);
}
