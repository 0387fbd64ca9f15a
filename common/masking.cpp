#include "common/masking.h"

#include <algorithm>
#include <span>

#include "common/text.h"

namespace {

constexpr std::string_view kMask = "***";
constexpr size_t kNone = std::string_view::npos;

constexpr std::string_view kSecretHeaders[] = {
    "authorization",       "proxy-authorization", "cookie",
    "set-cookie",          "x-auth-token",        "x-subject-token",
    "x-auth-key",          "x-storage-token",     "x-storage-pass",
    "x-orvel-session-key", "x-guploader-uploadid"};
// Their values are addresses, which may carry secrets in the query.
constexpr std::string_view kAddressHeaders[] = {"location", "content-location", "x-ms-copy-source"};
constexpr std::string_view kSecretMembers[] = {
    "access_token", "refresh_token", "id_token",    "token",         "authorizationtoken",
    "user_token",   "ovuser_token",  "session_key", "client_secret", "secret",
    "password",     "pwd",           "passphrase"};
// These members hold addresses that work without a sign-in.
constexpr std::string_view kOpenAddresses[] = {"uploadUrl", "@microsoft.graph.downloadUrl",
                                               "@content.downloadUrl", "baseUrl"};
// In a query these count too.
constexpr std::string_view kSecretArguments[] = {"sig",      "signature", "key", "code",
                                                 "tempauth", "upload_id", "sso", "session"};

bool IsIn(std::span<const std::string_view> names, std::string_view name) {
  return std::ranges::any_of(names, [&](auto known) { return EqualsIgnoreCase(known, name); });
}

// Masks the arguments that stand at the start or after "?" or "&", anywhere in the text.
std::string MaskArguments(std::string_view text) {
  std::string masked;
  while (!text.empty()) {
    const size_t end = std::min(text.find_first_of("?&="), text.size() - 1);
    const std::string_view name = text.substr(0, end);
    const bool secret =
        text[end] == '=' && (IsIn(kSecretMembers, name) || IsIn(kSecretArguments, name));
    masked += text.substr(0, end + 1);
    text.remove_prefix(end + 1);
    if (!secret) continue;
    masked += kMask;
    text.remove_prefix(std::min(text.find_first_of("& \"\r\n"), text.size()));
  }
  return masked;
}

// The quote that ends a string whose opening quote had `depth` backslashes before it. A JSON text
// inside a string has 1, one inside that 3; quotes within the string have more.
size_t StringEnd(std::string_view text, size_t from, size_t depth) {
  size_t backslashes = 0;
  for (size_t i = from; i < text.size(); ++i) {
    if (text[i] == '"' && backslashes % (2 * depth + 2) == depth) return i - depth;
    backslashes = text[i] == '\\' ? backslashes + 1 : 0;
  }
  return text.size();
}

// The end of the value that starts at `from`, which moves past a string's opening quote.
size_t ValueEnd(std::string_view text, size_t& from) {
  const size_t first = std::min(text.find_first_not_of('\\', from), text.size());
  if (first < text.size() && text[first] == '"') {
    const size_t depth = first - from;
    from = first + 1;
    return StringEnd(text, from, depth);
  }
  int open = 0;
  for (size_t i = from; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '"' || c == '\\') {
      size_t inner = i;
      if (const size_t quote = text.find_first_not_of('\\', i);
          quote != kNone && text[quote] == '"') {
        i = std::min(text.find('"', ValueEnd(text, inner)), text.size());
      }
    } else if (c == '{' || c == '[') {
      ++open;
    } else if ((c == '}' || c == ']') ? open-- == 0 : (c == ',' && open == 0)) {
      return i;
    }
  }
  return text.size();
}

// The member name whose closing quote stands at `quote`.
std::string_view NameBefore(std::string_view text, size_t quote) {
  constexpr size_t kLongestName = 48;
  const size_t start = quote - std::min(quote, kLongestName);
  std::string_view name = text.substr(start, quote - start);
  while (name.ends_with('\\')) name.remove_suffix(1);
  return name.substr(name.rfind('"') + 1);
}

}  // namespace

std::string MaskHeaders(std::string_view lines) {
  std::string masked;
  while (!lines.empty()) {
    const std::string_view line = lines.substr(0, lines.find_first_of("\r\n"));
    const std::string_view name = line.substr(0, line.find(':'));
    if (IsIn(kSecretHeaders, name)) {
      masked.append(name).append(": ").append(kMask);
    } else if (IsIn(kAddressHeaders, name) || line.find(" HTTP/") != kNone) {
      masked += MaskUrl(line);
    } else {
      masked += line;
    }
    masked += lines.substr(line.size(), 1);
    lines.remove_prefix(std::min(line.size() + 1, lines.size()));
  }
  return masked;
}

std::string MaskUrl(std::string_view url) {
  std::string masked = MaskArguments(url);
  if (const size_t scheme = masked.find("://"); scheme != kNone) {
    const size_t host = scheme + 3;
    const size_t at = masked.rfind('@', masked.find_first_of("/?#", host));
    const size_t colon = masked.find(':', host);
    if (at != kNone && colon < at) masked.replace(colon + 1, at - colon - 1, kMask);
  }
  return masked;
}

std::string MaskForm(std::string_view form) { return MaskArguments(form); }

std::string MaskJson(std::string_view json) {
  constexpr std::string_view kBlanks = " \t\r\n";
  std::string masked;
  size_t copied = 0;
  for (size_t quote = json.find('"'); quote != kNone; quote = json.find('"', quote + 1)) {
    const size_t colon = json.find_first_not_of(kBlanks, quote + 1);
    if (colon == kNone || json[colon] != ':') continue;
    const std::string_view name = NameBefore(json, quote);
    if (!IsIn(kSecretMembers, name) && !IsIn(kOpenAddresses, name)) continue;
    size_t value = std::min(json.find_first_not_of(kBlanks, colon + 1), json.size());
    const size_t end = ValueEnd(json, value);
    masked.append(json.substr(copied, value - copied)).append(kMask);
    copied = end;
    quote = end - 1;
  }
  return MaskArguments(masked.append(json.substr(copied)));
}

std::string MaskBody(std::string_view body) { return MaskJson(body); }
