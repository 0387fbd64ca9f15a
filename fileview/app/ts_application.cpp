#include "fileview/app/ts_application.h"

#include <QDataStream>
#include <QLibraryInfo>
#include <QLocalSocket>
#include <QSettings>
#include <QThread>

#include "common/places.h"
#include "fileview/app/ts_event.h"
#include "push/socket_setup.h"
#include "widgets/dialogs/message_box.h"
#include "widgets/kit/form.h"
#include "widgets/kit/gui_thread.h"

namespace {

constexpr int kConnectWaitMs = 30000;
constexpr QDataStream::Version kFrameVersion = QDataStream::Qt_5_0;
constexpr const char* kLanguages[] = {"en", "ca", "cs", "de", "fi", "fr", "he", "hu",
                                      "it", "ja", "ko", "lv", "pl", "ru", "sk", "uk"};

QString InstanceKey() { return "OVLib_" + qEnvironmentVariable("USER"); }

bool LoadFor(QTranslator& translator, const QLocale& locale, const char* stem) {
  return translator.load(locale, stem, "_", QLibraryInfo::location(QLibraryInfo::TranslationsPath));
}

}  // namespace

TSApplication::TSApplication(int& argc, char** argv, int flags)
    : QApplication(argc, argv, flags),
      guard_(InstanceKey()),
      server_name_(QString::fromStdString(GetSocketPath(InstanceKey().toStdString()))) {
  server_.setSocketOptions(QLocalServer::UserAccessOption);
  connect(&server_, &QLocalServer::newConnection, this, &TSApplication::ClientConnected);
}

bool TSApplication::HasInstance() { return !guard_.TryToRun(); }

bool TSApplication::ListenIPC() { return server_.listen(server_name_); }

bool TSApplication::ConnectIPC() {
  delete connection_;
  connection_ = new QLocalSocket(this);
  connection_->connectToServer(server_name_);
  if (!connection_->waitForConnected(kConnectWaitMs)) delete connection_;
  return connection_;
}

void TSApplication::SendMessage(const JsonObject& request) {
  if (!connection_) return;
  QByteArray frame;
  QDataStream stream(&frame, QIODevice::WriteOnly);
  stream.setVersion(kFrameVersion);
  stream << QString::fromStdString(request.ToText());
  connection_->write(frame);
  connection_->flush();
}

void TSApplication::ClientConnected() {
  while (QLocalSocket* client = server_.nextPendingConnection()) {
    connect(client, &QLocalSocket::readyRead, this, &TSApplication::readyRead);
    connect(client, &QLocalSocket::disconnected, client, &QObject::deleteLater);
  }
}

void TSApplication::readyRead() {
  auto* client = qobject_cast<QLocalSocket*>(sender());
  if (!client) return;
  QDataStream stream(client);
  stream.setVersion(kFrameVersion);
  for (;;) {
    QString text;
    stream.startTransaction();
    stream >> text;
    if (!stream.commitTransaction()) return;  // The rest of the frame is still to come.
    const auto request = JsonObject::Parse(text.toStdString());
    if (!request || !request->Find("op")) continue;

    const std::string op = request->TextAt("op");
    for (QWidget* window : topLevelWidgets()) {
      if (op == "show") postEvent(window, new TSShowEvent(true));
      if (op == "quit") postEvent(window, new TSQuitEvent);
    }
    return client->disconnectFromServer();
  }
}

void TSApplication::LoadTranslators() {
  for (const char* code : kLanguages) {
    if (HasTranslator(code)) continue;
    auto translator = std::make_unique<QTranslator>(this);
    if (LoadFor(*translator, QLocale(code), "harbex")) translators_[code] = translator.release();
  }
  const QSettings settings;
  SwitchTranslators(
      static_cast<QLocale::Language>(settings.value("settings/locale", QLocale::English).toInt()),
      static_cast<QLocale::Country>(settings.value("settings/country", 0).toInt()));
}

void TSApplication::SwitchTranslators(QLocale::Language language, QLocale::Country country) {
  if (translator_) removeTranslator(translator_);
  if (!qt_translator_.isEmpty()) removeTranslator(&qt_translator_);

  const QLocale locale(language, QLocale::AnyScript, country);
  const auto found = translators_.find(locale.name().section('_', 0, 0));
  translator_ = found == translators_.end() ? nullptr : found->second;
  if (translator_) {
    installTranslator(translator_);
    const std::lock_guard lock(locale_mutex_);
    locale_name_ = locale.name();
  }
  if (LoadFor(qt_translator_, locale, "qt")) installTranslator(&qt_translator_);
}

QString TSApplication::GetCurrentLocale() const {
  const std::lock_guard lock(locale_mutex_);
  return locale_name_;
}

TSCore::Host TSApplication::AccountHost() {
  TSCore::Host host;
  host.api_server = vivovoz::AccessSetting("APIServer", {}).toStdString();
  host.locale = [this] {
    const std::string name = GetCurrentLocale().toStdString();
    return name.empty() ? "en" : name;
  };
  host.show_error = [this](const std::string& message) {
    const bool own_thread = QThread::currentThread() == thread();
    QMetaObject::invokeMethod(this, "ShowError",
                              own_thread ? Qt::DirectConnection : Qt::BlockingQueuedConnection,
                              Q_ARG(QString, QString::fromStdString(message)));
  };
  return host;
}

void TSApplication::ShowError(QString message) {
  auto* box = new OVMessageBox(main_object_);
  box->SetButtons(QDialogButtonBox::Ok);
  box->SetMessage(applicationName(), form::Literally(message));
  RunDialog(box);
}
