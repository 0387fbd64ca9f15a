// What the tests of this library share: an Apache with extras, and the two ends of a transfer.
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "common/http/query.h"
#include "tests/servers/fault_proxy.h"
#include "tests/servers/server.h"
#include "tests/support/support.h"

namespace test {

// Asks for no password, unless `config` does.
inline ServerOptions OpenApache(const std::string& config = {}, ServerOptions options = {}) {
  options["MODULES"] = "alias rewrite proxy proxy_http proxy_connect";
  options["CONFIG"] = "<Location />\nRequire all granted\n</Location>\n" + config;
  return options;
}

struct PieceSink : IFetchCallback {
  AERROR FetchWrite(long long offset, const char* bytes, long length, long*) override {
    if (result != AERROR::SUCCESS) return result;
    if (length == 0) ++signs;
    if (length == 0) return result;
    pieces.emplace_back(offset, length);
    data.append(bytes, length);
    return result;
  }
  void FetchVersion(long long whole, const std::string& its_tag) override {
    EXPECT_EQ(data, "") << "too late";
    size = whole;
    tag = its_tag;
  }

  AERROR result = AERROR::SUCCESS;
  long long size = -1;
  std::string tag;
  std::vector<std::pair<long long, long>> pieces;
  int signs = 0;  // Of bytes that couldn't be handed on yet.
  std::string data;
};

struct TextSource : ICacheIO {
  explicit TextSource(std::string text) : data(std::move(text)) {}

  AERROR Read(_READDATA* request) override {
    request->done =
        data.copy(request->buffer, request->length, std::min<size_t>(request->offset, data.size()));
    return AERROR::SUCCESS;
  }
  AERROR Write(_WRITEDATA*) override { return AERROR::NOT_SUPPORTED; }

  std::string data;
};

class HttpTest : public testing::Test {
 protected:
  HttpTest() { setenv("TS_RETRY_SECOND_MS", "20", true); }

  static RequestBuilder Get(const std::string& url) {
    return [url](CURLImpl& curl) {
      curl.SetURL(url);
      return curl.PerformGet();
    };
  }

  CURLQueue<> pool_;
  const std::shared_ptr<_FS_HANDLE> handle_ = std::make_shared<_FS_HANDLE>();
};

}  // namespace test
