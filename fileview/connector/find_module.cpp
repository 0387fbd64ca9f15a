#include "fileview/connector/find_module.h"

#include "platform/signature.h"

std::unique_ptr<ConnectorLibrary> FindModule(std::string type, ModuleLoadDiag* diag) {
  ModuleLoadDiag unwanted;
  return FindModule(type, diag ? *diag : unwanted);
}

std::unique_ptr<ConnectorLibrary> CheckProtocolLibrary(std::string path, std::string type,
                                                       ModuleLoadDiag* diag) {
  ModuleLoadDiag unwanted;
  return CheckProtocolLibrary(path, type, diag ? *diag : unwanted);
}

bool VerifyEmbeddedSignatures(const char* path) {
  return path && VerifyEmbeddedSignatures(std::string(path));
}
