#include "signin/parameters.h"

#include "common/text.h"

namespace {

std::string Escaped(std::string_view text) {
  std::string escaped;
  for (const unsigned char byte : text) {
    const bool breaks = byte <= ' ' || byte >= 0x7f || byte == '+' || byte == '&' || byte == '#';
    escaped += breaks ? string_format("%%%02X", byte) : std::string(1, static_cast<char>(byte));
  }
  return escaped;
}

}  // namespace

std::string WriteParameters(const Parameters& args, const Parameters& custom) {
  std::string text;
  const auto append = [&](const std::string& name, const std::string& value) {
    text += (text.empty() ? "" : "&") + Escaped(name) + "=" + Escaped(value);
  };
  for (const auto& [name, value] : args) {
    if (name != "client_secret") append(name, value);
  }
  for (const auto& [name, value] : custom) append(name, value);
  return text;
}

Parameters ReadParameters(std::string_view text) {
  Parameters parameters;
  for (const std::string& piece : tokenize(text, '&')) {
    const std::vector<std::string> parts = tokenize(piece, '=');
    if (parts.size() == 2 && !parts[1].empty()) parameters[parts[0]] = parts[1];
  }
  return parameters;
}
