// For the tests that silence or kill an SSH server: libcurl gives up closing such a session, and
// loses its memory.
#include "platform/export.h"

TS_EXPORT const char* __lsan_default_suppressions() { return "leak:libssh2.so\nleak:libcurl.so\n"; }
