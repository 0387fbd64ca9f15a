#include "common/http/http_error_message.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

namespace http_error_message {
namespace {

std::string Repeated(const std::string& piece, int times) {
  std::string text;
  while (times-- > 0) text += piece;
  return text;
}

TEST(HttpErrorMessage, TakesTheFirstUsableMember) {
  const std::pair<std::string, const char*> cases[] = {
      {R"({"error":{"code":4,"message":"inner"},"message":"outer"})", "inner"},
      {R"({"error":"invalid_grant","error_description":"expired"})", "expired"},
      {R"({"error":{"message":[1]},"message":"outer"})", "outer"},
      {"[1]", ""},
      {"<html>", ""},
  };
  for (const auto& [body, message] : cases) {
    EXPECT_EQ(FromJsonBody(body.data(), body.size()), message);
  }
}

TEST(HttpErrorMessage, IsOneShortLineWithoutCredentials) {
  const std::pair<std::string, std::string> cases[] = {
      {" a\t\n b ", "a b"},
      {"sent bearer abc.def, refused", "sent bearer ***, refused"},
      {"?key=abc&alt=json Password: x", "?key=***&alt=json Password: ***"},
      {"got ya29.a0-b_c.", "got ***"},
      {"id " + Repeated("Ab1/", 8) + "!", "id ***!"},
      {Repeated("abc ", 100), Repeated("abc ", 75) + "..."},
      {"x" + Repeated("ü", 200), "x" + Repeated("ü", 149) + "..."},
      {"a" + std::string(1'000'000, ' ') + std::string(1'000'000, 'b'), "a ***"},
  };
  for (const auto& [text, line] : cases) EXPECT_EQ(Sanitize(text, 300), line);
}

TEST(HttpErrorMessage, NeverReplacesAMessageOrStoresAnEmptyOne) {
  char* message = nullptr;
  for (const char* body : {R"({"message":" "})", R"({"message":"one"})", R"({"message":"two"})"}) {
    PutFromBody(&message, body, std::strlen(body));
  }
  EXPECT_STREQ(message, "one");
  std::free(message);
}

}  // namespace
}  // namespace http_error_message
