#pragma once

#include "connectors/common/refusals.h"

namespace b2 {
extern const RefusalTable kRefusals;
}
