#include "common/log.h"
#include "push/push.h"

bool GetPush(QObject* parent, void** out) {
  if (!out) return false;
  *out = static_cast<vivovoz::IPush*>(new vivovoz::Push(parent));
  return true;
}

bool Push_BindLogger(ILog* logger) { return BindModuleLogger(logger); }

void Push_UnbindLogger() { UnbindModuleLogger(); }
