// Apart from trust.cpp, so that the client libraries, which only ask this, don't load libcurl.
#include <unistd.h>

#include "common/trust.h"

bool IsTrustedUser(std::optional<uid_t> uid) { return uid && (*uid == geteuid() || *uid == 0); }
