// The exports of a connector plug-in. Its one source file is:
//
//   #include "connectors/common/plugin.h"
//   #include "connectors/webdav/webdav.h"
//
//   TESSARA_PLUGIN(WEBDAV::WebDAV)
//
// The class derives from Connector, is made from an IProtocolManager*, and has a static
// ConnectorInfo `kInfo`.
#pragma once

#include <string>

#include "common/log.h"
#include "common/protocol.h"
#include "connectors/common/marked_calls.h"
#include "platform/export.h"

namespace plugin {

inline constexpr int kLibraryVersion = 820;

bool GetProtocol(IProtocol_V2* (*make)(IProtocolManager*), IProtocolManager* manager,
                 IProtocol_V2** out);
void GetSupportProtocol(const char* types, char** out);
void FreeP(void* text);
int GetForm(std::string (*form)(), char* buf, int* len);

template <class Class>
IProtocol_V2* Make(IProtocolManager* manager) {
  return new MarkedCalls<Class>(manager);
}

}  // namespace plugin

#define TESSARA_PLUGIN(Class)                                                 \
  TS_EXPORT bool GetProtocol(IProtocolManager* manager, IProtocol_V2** out) { \
    return plugin::GetProtocol(plugin::Make<Class>, manager, out);            \
  }                                                                           \
  TS_EXPORT void GetSupportProtocol(char** out) {                             \
    plugin::GetSupportProtocol(Class::kInfo.types, out);                      \
  }                                                                           \
  TS_EXPORT void FreeP(void* text) { plugin::FreeP(text); }                   \
  TS_EXPORT int GetAuthType() { return Class::kInfo.auth_type; }              \
  TS_EXPORT int GetAuthFields(char* buf, int* len) {                          \
    return plugin::GetForm(Class::AuthForm, buf, len);                        \
  }                                                                           \
  TS_EXPORT int GetOptFields(char* buf, int* len) {                           \
    return plugin::GetForm(Class::OptionForm, buf, len);                      \
  }                                                                           \
  TS_EXPORT bool BindLogger(ILog* log) { return BindModuleLogger(log); }      \
  TS_EXPORT void UnbindLogger() { UnbindModuleLogger(); }                     \
  TS_EXPORT int LibraryVersion() { return plugin::kLibraryVersion; }
