// What a host of the widget library calls at its start. The style sheets belong to the GUI thread.
#pragma once

#include "platform/export.h"

class FlatUI;
class ILog;
class TSCore;

// The first answer of the system holds for the life of the process.
TS_EXPORT bool IsDarkMode();

// Registers the meta types and sets the light or dark base sheet; false when that can't be read.
TS_EXPORT bool InitUI();

// The application's sheet is all fragments joined, in no fixed order. The base sheet is "main".
TS_EXPORT bool AddStyleSheet(const char* name, const char* sheet);
TS_EXPORT void RemoveStyleSheet(const char* name);

// The logger stays the host's. Returns `log`.
TS_EXPORT ILog* OVUI_BindLogger(ILog* log);
TS_EXPORT void OVUI_UnbindLogger();

// Fetches the help topics, waiting for the server, and starts the dynamic help. `core` must outlive
// the frame.
TS_EXPORT bool InitHelp(TSCore* core, FlatUI* ui);

// The third number of the system's version.
TS_EXPORT long GetPatchVersion();
