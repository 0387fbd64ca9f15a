#pragma once

#include <QApplication>
#include <QLocalServer>
#include <QLocale>
#include <QPointer>
#include <QTranslator>
#include <map>
#include <mutex>

#include "agent/tscore/tscore.h"
#include "fileview/app/run_guard.h"

class QLocalSocket;

// The application object of a widget-based host: one instance for each user, to which a second
// start hands its request, and the translations. GUI thread only, but for GetCurrentLocale.
class TS_VISIBLE TSApplication : public QApplication {
  Q_OBJECT

 public:
  TSApplication(int& argc, char** argv, int flags = ApplicationFlags);

  // Whether another process of the user runs. If none does, this one counts as it from now on.
  bool HasInstance();
  // Only when HasInstance was false: listening takes the socket away from a running instance.
  // {"op": "show"} and {"op": "quit"} then reach every top-level widget as events (ts_event.h).
  bool ListenIPC();
  bool ConnectIPC();                            // Waits 30 s at most.
  void SendMessage(const JsonObject& request);  // Nothing without a connection.

  void LoadTranslators();  // And installs those of the saved language.
  void SwitchTranslators(QLocale::Language language, QLocale::Country country);
  std::map<QString, QTranslator*>& GetTranslators() { return translators_; }
  bool HasTranslator(QString code) const { return translators_.contains(code); }
  QString GetCurrentLocale() const;  // Empty until one is installed.

  // The parent of message boxes that have no other. It stays the host's.
  void SetMainObject(QWidget* main) { main_object_ = main; }
  Q_INVOKABLE QWidget* GetMainObject() const { return main_object_; }

  // For the host's account client: its server, the locale of the moment, and errors shown in a box
  // that the asking thread waits for.
  TSCore::Host AccountHost();

 private slots:
  void readyRead();
  void ShowError(QString message);
  void ClientConnected();

 private:
  RunGuard guard_;
  const QString server_name_;
  QLocalServer server_;
  QPointer<QLocalSocket> connection_;  // To the running instance.
  std::map<QString, QTranslator*> translators_;
  QTranslator* translator_ = nullptr;
  QTranslator qt_translator_;
  mutable std::mutex locale_mutex_;
  QString locale_name_;
  QPointer<QWidget> main_object_;
};
