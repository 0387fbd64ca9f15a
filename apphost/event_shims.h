// The callbacks that the interface hands to the two client libraries, and finds here by name. A
// library's text is valid only during its call, so each shim passes a copy to its target, on the
// library's thread; the target gives it back with ts3_shim_free. Without a target, an event is
// dropped. A call that has begun may still reach a target that was just cleared. Any thread.
#pragma once

#include "platform/export.h"

// The mount service's events.
TS_EXPORT void ts3_shim_set_target(void (*target)(char* copy, void* context));
TS_EXPORT void ts3_shim_callback(const char* text, void* context);

// The agent's.
TS_EXPORT void ts_agent_shim_set_target(void (*target)(char* copy));
TS_EXPORT void ts_agent_shim_callback(const char* text);

// For the copies of both.
TS_EXPORT void ts3_shim_free(void* copy);
