#include "connectors/common/plugin.h"

#include <cstdlib>
#include <cstring>

#include "common/text_result.h"

namespace plugin {

bool GetProtocol(IProtocol_V2* (*make)(IProtocolManager*), IProtocolManager* manager,
                 IProtocol_V2** out) try {
  if (!manager || !out) return false;
  *out = make(manager);
  return true;
} catch (...) {
  return false;
}

void GetSupportProtocol(const char* types, char** out) {
  if (out) *out = strdup(types);
}

void FreeP(void* text) { std::free(text); }

int GetForm(std::string (*form)(), char* buf, int* len) try {
  const std::string text = form();
  return text.empty() ? AERROR::NOT_SUPPORTED : CopyText(text, buf, len);
} catch (...) {
  return AERROR::FAILED;
}

}  // namespace plugin
