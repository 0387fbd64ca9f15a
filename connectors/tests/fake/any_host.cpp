#include "connectors/tests/fake/any_host.h"

#include <arpa/inet.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>
#include <poll.h>
#include <unistd.h>

namespace fake {
namespace {

std::shared_ptr<SSL_CTX> SelfSignedContext() {
  constexpr long kValidSeconds = 24 * 3600;
  const std::shared_ptr<EVP_PKEY> key(EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"),
                                      EVP_PKEY_free);
  const std::shared_ptr<X509> certificate(X509_new(), X509_free);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1);
  X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
  X509_gmtime_adj(X509_getm_notAfter(certificate.get()), kValidSeconds);
  X509_set_pubkey(certificate.get(), key.get());
  X509_sign(certificate.get(), key.get(), EVP_sha256());
  std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  SSL_CTX_use_certificate(context.get(), certificate.get());
  SSL_CTX_use_PrivateKey(context.get(), key.get());
  return context;
}

int ConnectToLoopback(int port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  const int peer = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (connect(peer, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) return peer;
  close(peer);
  return -1;
}

// Until either side closes.
void Relay(SSL* client, int peer) {
  char bytes[SSL3_RT_MAX_PLAIN_LENGTH];  // a whole record, so that none waits unseen by poll
  pollfd sockets[] = {{SSL_get_fd(client), POLLIN, 0}, {peer, POLLIN, 0}};
  while (poll(sockets, 2, -1) > 0) {
    if (sockets[0].revents != 0) {
      const int count = SSL_read(client, bytes, sizeof bytes);
      if (count <= 0 || !WriteAll(peer, {bytes, static_cast<size_t>(count)})) return;
    }
    if (sockets[1].revents != 0) {
      const auto count = static_cast<int>(read(peer, bytes, sizeof bytes));
      if (count <= 0 || SSL_write(client, bytes, count) != count) return;
    }
  }
}

}  // namespace

AnyHost::AnyHost(int fake_port) : fake_port_(fake_port), tls_(SelfSignedContext()) {}

void AnyHost::Serve(int client) {
  for (std::string line; ReadLine(client, line) && !line.empty();) {
  }
  WriteAll(client, "HTTP/1.1 200 OK\r\n\r\n");
  const std::shared_ptr<SSL> tls(SSL_new(tls_.get()), SSL_free);
  SSL_set_fd(tls.get(), client);
  if (SSL_accept(tls.get()) != 1) return;
  const int peer = ConnectToLoopback(fake_port_);
  if (peer < 0) return;
  Relay(tls.get(), peer);
  close(peer);
}

}  // namespace fake
