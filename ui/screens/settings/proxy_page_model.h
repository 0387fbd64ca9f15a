// The proxy page. It reads anew when it opens, and writes what was typed when it closes.
#pragma once

#include "ui/settings/agent_proxy_controller.h"
#include "ui/shell/screen.h"
#include "ui/state/view.h"

namespace ui {

struct ProxyView {
  Q_GADGET

 public:
  TS_FIELD(bool, loadFailed)
  TS_FIELD(bool, saveFailed)
  TS_FIELD(bool, loaded)
  TS_FIELD(bool, useSystem)
  TS_FIELD(int, type)
  TS_FIELD(bool, typesEnabled)
  TS_FIELD(bool, fieldsEnabled)
  TS_FIELD(QString, address)
  TS_FIELD(QString, port)
  TS_FIELD(QString, user)
  TS_FIELD(QString, password)
  TS_FIELD(bool, passwordSaved)
};

class ProxyPageModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::ProxyView view READ view NOTIFY changed)

 public:
  ProxyPageModel(AgentProxyController& controller, std::function<void()> on_back);
  ~ProxyPageModel() override { commit(); }

  ProxyView view() const;

  Q_INVOKABLE void back() const { on_back_(); }
  Q_INVOKABLE void setUseSystem(bool use);
  Q_INVOKABLE void setType(int type);
  Q_INVOKABLE void clearPassword();
  // Typed text waits for commit().
  Q_INVOKABLE void typeAddress(const QString& text);
  Q_INVOKABLE void typePort(const QString& text);
  Q_INVOKABLE void typeUser(const QString& text);
  Q_INVOKABLE void typePassword(const QString& text);
  Q_INVOKABLE void commit() { spawn(controller_.flushNow()); }

 signals:
  void changed();

 private:
  AgentProxyController& controller_;
  const std::function<void()> on_back_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::ProxyView)
