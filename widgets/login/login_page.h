#pragma once

#include <chrono>

#include "widgets/meta_types.h"
#include "widgets/pages/flat_base_content.h"

class FlatUI;
class QMovie;
class TSCore;
struct OVLoginData;

// The page that signs in to the account service with an e-mail address and a password, and waits
// for an approval from another device where the account asks for one. Social sign-ins are the
// host's work. It remembers the address, and on request the session, in the application's settings.
// All its signals come on the GUI thread.
class TS_VISIBLE OVLogin : public FlatBaseContent {
  Q_OBJECT

 public:
  explicit OVLogin(FlatUI* ui);
  // Cancels a running attempt and gives its request five seconds to end.
  ~OVLogin() override;

  // Also restores what was remembered. `core` must outlive the global thread pool's tasks.
  void SetTSCore(TSCore* core);
  // How often, and for how long, it asks for the approval: every 3 s for 180 s, at first.
  void SetApprovalWait(std::chrono::milliseconds interval, std::chrono::milliseconds limit);

  // The animation stays the host's and may be null. It rests on `frame`.
  void SetIcon(const QPixmap& pixmap, QMovie* movie, int frame);
  void LoadLogo();
  void StartGIF();
  void StopGIF();

  bool RememberLogin() const;
  void SetRememberLogin(bool remember);
  void SetEmail(QString email);

 signals:
  // The end of an attempt that was not cancelled. After SUCCESS the controls stay disabled.
  void login(AERROR err);
  void processing(bool on);  // Whether the controls are enabled: false while work runs.
  void cancel();
  // A receiver that takes the sign-in over sets `*ret`, so it must be connected directly.
  void oauth(QString provider, bool* ret);
  void tfa_state(bool waiting);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void changeEvent(QEvent* event) override;

 private slots:
  virtual void OnLogin();
  virtual void OnProcessing(bool enable_control);

 private:
  OVLoginData& d() const;
  void Retranslate();
  void OnSocialButton(const QString& provider);
  void OnApprovalWait(bool waiting);

  OVUIData* const data_;
};
