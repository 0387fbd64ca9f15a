#include "fileview/logger.h"

ILog* logger = nullptr;

void FollowHostLogger() {
  if (ModuleLogger() != logger && !BindModuleLogger(logger)) UnbindModuleLogger();
}
