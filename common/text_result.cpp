#include "common/text_result.h"

#include <cstring>

AERROR CopyText(const std::string& text, char* buf, int* len) {
  if (!len) return AERROR::INVALID_PARAMETER;
  const int capacity = *len;
  *len = static_cast<int>(text.size());
  if (!buf || capacity < *len) return AERROR::INSUFFICIENT_BUFFER;
  text.copy(buf, text.size());
  return AERROR::SUCCESS;
}

AERROR ReceiveText(const std::function<AERROR(char* buf, int* len)>& get, std::string* text) {
  constexpr int kMostCalls = 4;  // The text may grow between two of them.
  for (int capacity = 1024, calls = 1;; ++calls) {
    text->assign(capacity, '\0');
    int length = capacity;
    const AERROR result = get(text->data(), &length);
    if (result == AERROR::INSUFFICIENT_BUFFER && length >= capacity && calls < kMostCalls) {
      capacity = length + 1;
      continue;
    }
    text->resize(result == AERROR::SUCCESS ? strlen(text->c_str()) : 0);
    return result;
  }
}
