// The functions of the two client libraries that the interface calls. Making a table opens the
// library and may throw TsLibraryLoadException; most of the functions block, so use it on a worker:
//
//   auto job = [id] { return Ts3ApiBindings().TS3_PROTOCOL_DESTROY(id); };
//   const int code = co_await runOnWorker(std::move(job));
#pragma once

#include "clientlib/ts3api.h"
#include "clientlib/tsagentdll.h"
#include "ui/ffi/library_loader.h"

#define TS_BIND(name) \
  const NativeFunction<decltype(::name)> name { library, #name }

namespace ui {

struct TsAgentDllBindings {
  const TsLibrary library = openTsAgentDll();
  TS_BIND(INIT);
  TS_BIND(SEND_COMMAND);
  TS_BIND(SHUTDOWN);
};

// Only the service channel opens a session. Without that one, the requests answer kNotOpen.
struct Ts3ApiBindings {
  const TsLibrary library = openTs3Api();
  TS_BIND(TS3_INIT);
  TS_BIND(TS3_SHUTDOWN);
  TS_BIND(TS3_SET_LOGMODULE);
  TS_BIND(TS3_SET_CALLBACK);
  TS_BIND(TS3_REMOVE_CALLBACK);
  TS_BIND(TS3_GET_DRIVE_LIST);
  TS_BIND(TS3_FSKIT_STATUS);
  TS_BIND(TS3_PROTOCOL_CREATE);
  TS_BIND(TS3_PROTOCOL_COMMAND);
  TS_BIND(TS3_PROTOCOL_DESTROY);
  TS_BIND(TS3_REQUEST);
  TS_BIND(TS3_FREE);
  TS_BIND(TFLS_CREATE_SESSION);
  TS_BIND(TFLS_DESTROY_SESSION);
  TS_BIND(TFLS_IS_CONNECTED_CHANNEL);
  TS_BIND(TFLS_GET_LOCKED_FILE_LIST);
  TS_BIND(TFLS_LOCK_FILE_IN_DRIVEID);
  TS_BIND(TFLS_UNLOCK_FILE_IN_DRIVEID);
};

}  // namespace ui
