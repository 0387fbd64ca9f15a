#include "common/masking.h"

#include <gmock/gmock.h>

namespace {

TEST(Masking, HidesTheSecretAndNothingElse) {
  const struct {
    std::string (*mask)(std::string_view);
    const char *text, *masked;
  } cases[] = {
      {MaskHeaders, "GET /a?token=S HTTP/1.1\r\nAUTHORIZATION: Bearer S\r\nHost: h\r\n",
       "GET /a?token=*** HTTP/1.1\r\nAUTHORIZATION: ***\r\nHost: h\r\n"},
      {MaskHeaders, "Location: http://h/?sig=S&a=1", "Location: http://h/?sig=***&a=1"},
      {MaskUrl, "https://bob:S@h:80/a@b?monkey=1&Key=S",
       "https://bob:***@h:80/a@b?monkey=1&Key=***"},
      {MaskUrl, "http://h:80/a@b", "http://h:80/a@b"},
      {MaskForm, "client_secret=S&grant_type=x", "client_secret=***&grant_type=x"},
      {MaskJson, R"({"Token" : "S\"S\\","a":"token"})", R"({"Token" : "***","a":"token"})"},
      {MaskJson, R"({"password":{"id":"password","value":"S}"},"b":1})",
       R"({"password":***,"b":1})"},
      {MaskJson, R"({"p":"{\"pwd\":\"S\\\"S\",\"c\":2}"})", R"({"p":"{\"pwd\":\"***\",\"c\":2}"})"},
      {MaskJson, R"({"url":"http://h/?tempauth=S","pwd":12})",
       R"({"url":"http://h/?tempauth=***","pwd":***})"},
      {MaskBody, R"({"refresh_token":"SSS)", R"({"refresh_token":"***)"},
      {MaskBody, "refresh_token=S", "refresh_token=***"},
  };
  for (const auto& [mask, text, masked] : cases) EXPECT_EQ(mask(text), masked);
}

}  // namespace
