// The agent logs command words, ids and codes. Never a request, a record or a push address: they
// hold secrets under names that no mask knows.
#pragma once

#include "common/log.h"

inline constexpr char kLogAgent[] = "[TSAGENT   ]";
