#pragma once

#include "connectors/common/refusals.h"

// Of Microsoft Graph, and of the API before it.
extern const RefusalTable kGraphRefusals;
