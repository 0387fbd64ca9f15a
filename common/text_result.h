// The buffer convention, by which texts cross a library boundary: the caller gives a buffer and its
// capacity, the callee stores the length it needs and copies the bytes without a terminating zero.
#pragma once

#include <functional>
#include <string>

#include "common/aerror.h"

// The callee's side. INVALID_PARAMETER without `len`; INSUFFICIENT_BUFFER, with nothing copied,
// when `buf` is null or too small.
AERROR CopyText(const std::string& text, char* buf, int* len);

// The caller's side: calls `get` with a buffer that grows until the text fits. Copes with callees
// that add a terminating zero or write nothing. `text` is empty after a failure.
AERROR ReceiveText(const std::function<AERROR(char* buf, int* len)>& get, std::string* text);
