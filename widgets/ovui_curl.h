#pragma once

#include "common/http/curl_impl.h"

// The request handle of the widget libraries: 30 s to connect, and the product's TLS defaults.
class OVUICurl : public CURLImpl {
 public:
  OVUICurl() : CURLImpl(30) { SetSSLDefaults(); }
};
