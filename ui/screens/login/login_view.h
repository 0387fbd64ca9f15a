// What the sign-in screen shows in each state.
#pragma once

#include "ui/auth/login_ui_state.h"
#include "ui/state/view.h"

namespace ui {

class AppLocalizations;

struct StatusLineData {
  Q_GADGET

 public:
  TS_FIELD(QString, text)
  TS_FIELD(QString, tone)
  TS_FIELD(bool, busy)
  TS_FIELD(bool, cancellable)
  TS_FIELD(QString, tooltip)
  TS_FIELD(QString, reason)  // In the server's words.
};

// Stands in the form's place.
struct LoginCardView {
  Q_GADGET

 public:
  TS_FIELD(QString, key)  // Empty while the form is shown.
  TS_FIELD(QString, icon)
  TS_FIELD(QString, tone)
  TS_FIELD(QString, title)
  TS_FIELD(QString, body)
  // Its controls.
  TS_FIELD(bool, retry)
  TS_FIELD(bool, openLogs)
  TS_FIELD(bool, restart)
  TS_FIELD(QString, waiting)  // With it come "open again" and "cancel".
  TS_FIELD(bool, signInAgain)
};

struct LoginView {
  Q_GADGET

 public:
  TS_FIELD(ui::LoginCardView, card)
  TS_FIELD(ui::StatusLineData, status)
  TS_FIELD(bool, formEnabled)
  TS_FIELD(bool, socialEnabled)
};

LoginView loginViewOf(const LoginUiState& state, const AppLocalizations& texts,
                      const QString& product);

// "2:05"
QString formatRemaining(std::chrono::seconds remaining);

}  // namespace ui

Q_DECLARE_METATYPE(ui::StatusLineData)
Q_DECLARE_METATYPE(ui::LoginCardView)
Q_DECLARE_METATYPE(ui::LoginView)
