#pragma once

#include <string>

// Turns the body of a failed answer into one short line that may be shown and logged. Nothing here
// throws.
namespace http_error_message {

// The service's own message in a JSON body, or an empty text.
std::string FromJsonBody(const char* body, unsigned length);

// `text` as one trimmed line with credentials masked, cut to `limit` bytes at a character's edge
// and then followed by "...".
std::string Sanitize(std::string text, unsigned long limit);

// Stores the text, sanitized and allocated with malloc, in an operation's `message` argument,
// unless that is null or holds a text already.
void Put(char** message, std::string text);
// The same with the service's own message.
void PutFromBody(char** message, const char* body, unsigned length);

}  // namespace http_error_message
