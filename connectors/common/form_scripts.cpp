#include "connectors/common/form_scripts.h"

#include "common/text.h"

namespace forms {
namespace {

// Control names here are plain words, so each serves as its own variable.
std::string Find(const std::string& control) {
  return "  var " + control + " = ui.findChild(\"" + control + "\");\n";
}

std::string OnStateChanged(const std::string& box, const std::string& body) {
  return "function on_" + box + "_stateChanged_int(a) {\n" + Find(box) + body + "}\n";
}

}  // namespace

std::string SaveBoxScript(const std::vector<std::string>& edits, const std::string& box,
                          const std::vector<std::string>& boxes) {
  std::string variables, checked, unchecked;
  const auto add = [&](const std::string& control, const char* reset) {
    variables += Find(control);
    checked += "    " + control + ".enabled = true;\n";
    unchecked += "    " + control + ".enabled = false;\n    " + control + reset + ";\n";
  };
  for (const std::string& edit : edits) add(edit, ".setText(\"\")");
  for (const std::string& other : boxes) add(other, ".setChecked(false)");
  return OnStateChanged(box, variables + "  if (" + box + ".checked) {\n" + checked +
                                 "  } else {\n" + unchecked + "  }\n");
}

std::string EnableScript(const std::string& box, const std::string& control) {
  return OnStateChanged(box, Find(control) + "  " + control + ".enabled = " + box + ".checked;\n");
}

std::string SecureUrlScript(const std::string& plain_scheme, int plain_port,
                            const std::string& secure_scheme, int secure_port) {
  return string_format(R"(function on_ssl_clicked() {
  var ssl = ui.findChild("ssl");
  var url = ui.findChild("url");
  if (ssl.checked) {
    url.scheme = "%3$s";
    if (url.port == %2$d) url.port = %4$d;
  } else {
    url.scheme = "%1$s";
    if (url.port == %4$d) url.port = %2$d;
  }
}
function on_url_urlChanged() {
  var ssl = ui.findChild("ssl");
  var url = ui.findChild("url");
  if (url.scheme == "%3$s") ssl.checked = true;
  if (url.scheme == "%1$s") ssl.checked = false;
}
)",
                       plain_scheme.c_str(), plain_port, secure_scheme.c_str(), secure_port);
}

}  // namespace forms
