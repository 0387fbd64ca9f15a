// Keeps secrets out of the logs: each function gives its text back with the values of sensitive
// names replaced by "***". Names count without regard to case.
#pragma once

#include <string>
#include <string_view>

std::string MaskHeaders(std::string_view lines);  // One or more lines "Name: value".
std::string MaskUrl(std::string_view url);        // Its query arguments and its password.
std::string MaskForm(std::string_view form);      // "a=1&b=2"
// Also when the text is cut off, or holds addresses or further JSON texts in its strings.
std::string MaskJson(std::string_view json);
// A request or reply body: JSON or a form.
std::string MaskBody(std::string_view body);
