// The search for a connector's library, for the host. Null when there is none; `diag` tells why.
#pragma once

#include "common/module_loader.h"
#include "platform/export.h"

TS_VISIBLE std::unique_ptr<ConnectorLibrary> FindModule(std::string type,
                                                        ModuleLoadDiag* diag = nullptr);
TS_VISIBLE std::unique_ptr<ConnectorLibrary> CheckProtocolLibrary(std::string path,
                                                                  std::string type,
                                                                  ModuleLoadDiag* diag);
TS_VISIBLE bool VerifyEmbeddedSignatures(const char* path);
