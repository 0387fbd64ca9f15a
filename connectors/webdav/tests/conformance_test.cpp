#include "connectors/webdav/tests/apache_storage.h"

namespace {

std::unique_ptr<test::Storage> StartTlsWithTwoSchemes() {
  return std::make_unique<test::ApacheStorage>(test::ServerOptions{{"TLS", "1"}, {"AUTH", "both"}});
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "Apache",
                       .start = test::Starts<test::ApacheStorage>,
                       .full_size = true},
                      {.name = "ApacheTlsDigest", .start = StartTlsWithTwoSchemes},
                      {.name = "ApacheBehindTls", .start = test::Starts<test::ApacheBehindTls>});
