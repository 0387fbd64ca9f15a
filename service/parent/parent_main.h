// The life of the service's parent process. Both return when SIGTERM has stopped it.
#pragma once

void StartParent();

// The same, as the launcher runs it: with the standard streams on /dev/null.
void StartParentAsDaemon();
