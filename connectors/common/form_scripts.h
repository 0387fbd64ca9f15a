#pragma once

#include <string>
#include <vector>

// Script handlers for forms. One user interface runs them, the other recognises their statements
// by pattern, so they keep to the few shapes that both understand.
namespace forms {

// While `box` is checked, `edits` and `boxes` are enabled; otherwise they are disabled, the edits
// emptied and the boxes unchecked.
std::string SaveBoxScript(const std::vector<std::string>& edits, const std::string& box,
                          const std::vector<std::string>& boxes = {});

// `control` is enabled while `box` is checked.
std::string EnableScript(const std::string& box, const std::string& control);

// Keeps the box "ssl" and the scheme and default port of the control "url" in step.
std::string SecureUrlScript(const std::string& plain_scheme = "http", int plain_port = 80,
                            const std::string& secure_scheme = "https", int secure_port = 443);

}  // namespace forms
