#include "standins/server/net/listener.h"

#include <QNetworkInterface>
#include <QNetworkProxy>
#include <QSslKey>
#include <QSslSocket>
#include <QTcpServer>
#include <algorithm>

#include "common/files.h"
#include "common/text.h"
#include "platform/unique_fd.h"
#include "standins/server/api/api.h"
#include "standins/server/net/subscribers.h"

namespace server {
namespace {

// Those who haven't been answered yet. The oldest gives way, so idlers can't keep others out.
constexpr size_t kMostConnections = 256;
constexpr std::chrono::seconds kPauseWhenOutOfDescriptors{1};

QByteArray ReadPem(const std::string& path) {
  return QByteArray::fromStdString(ReadWholeFile(path).value_or(""));
}

QSslConfiguration LoadCertificate(const Settings& settings) {
  const auto chain = QSslCertificate::fromData(ReadPem(settings.CertificatePath()));
  const QByteArray pem = ReadPem(settings.KeyPath());
  QSslKey key(pem, QSsl::Rsa);
  if (key.isNull()) key = QSslKey(pem, QSsl::Ec);
  if (chain.isEmpty() || key.isNull()) {
    throw std::runtime_error("to serve other machines, CERTIFICATE and KEY in " +
                             settings.IniPath() + " must name readable PEM files");
  }
  QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
  tls.setLocalCertificateChain(chain);
  tls.setPrivateKey(key);
  tls.setProtocol(QSsl::TlsV1_2OrLater);
  tls.setPeerVerifyMode(QSslSocket::VerifyNone);
  tls.setCaCertificates({});  // Clients show no certificate.
  return tls;
}

}  // namespace

class Listener::Port final : public QTcpServer {
 public:
  explicit Port(Listener& listener) : listener_(listener) {
    setProxy(QNetworkProxy::NoProxy);
    connect(this, &QTcpServer::acceptError, this, [this] {
      QTimer::singleShot(kPauseWhenOutOfDescriptors, this, &QTcpServer::resumeAccepting);
    });
  }

 private:
  void incomingConnection(qintptr descriptor) override { listener_.Accept(descriptor); }

  Listener& listener_;
};

Listener::Listener(Api& api) : api_(api) {
  const Settings& settings = api.settings;
  const QHostAddress local = QHostAddress::LocalHost;
  QHostAddress address = local;
  if (const std::string text = settings.Listen();
      !text.empty() && !address.setAddress(QString::fromStdString(text))) {
    throw std::runtime_error("LISTEN in " + settings.IniPath() + " is no IP address");
  }
  if (address != local || !settings.CertificatePath().empty()) tls_ = LoadCertificate(settings);

  QObject::connect(&web_sockets_, &QWebSocketServer::newConnection, [this] {
    while (QWebSocket* socket = web_sockets_.nextPendingConnection()) {
      ServeWebSocket(socket, api_.channels);
    }
  });
  Listen(address, settings.Port());
  if (address != local && address != QHostAddress::AnyIPv4) Listen(local, settings.Port());
  // A browser that brings a provider's code to "localhost" tries this address first; left free, it
  // would be another user's to take.
  const QHostAddress local6 = QHostAddress::LocalHostIPv6;
  if (address != local6 && address != QHostAddress::AnyIPv6 &&
      QNetworkInterface::allAddresses().contains(local6)) {
    Listen(local6, settings.Port());
  }
}

Listener::~Listener() = default;

void Listener::Listen(const QHostAddress& address, int port) {
  QTcpServer& server = *ports_.emplace_back(std::make_unique<Port>(*this));
  if (server.listen(address, port)) return;
  throw std::runtime_error(string_format("cannot listen on port %d of %s: %s", port,
                                         qPrintable(address.toString()),
                                         qPrintable(server.errorString())));
}

void Listener::Accept(qintptr descriptor) {
  QTcpSocket* const socket = tls_ ? new QSslSocket(&web_sockets_) : new QTcpSocket(&web_sockets_);
  if (tls_) static_cast<QSslSocket*>(socket)->setSslConfiguration(*tls_);
  if (!socket->setSocketDescriptor(descriptor)) {
    const platform::UniqueFd unused(descriptor);
    delete socket;
    return;
  }
  connections_.remove(nullptr);
  const auto oldest = std::ranges::find(connections_, false, &Connection::IsBeingServed);
  if (connections_.size() >= kMostConnections && oldest != connections_.end()) {
    (*oldest)->Drop();
    connections_.erase(oldest);
  }
  connections_.emplace_back(new Connection(socket, {api_, workers_, web_sockets_}));
}

}  // namespace server
