#pragma once

#include "connectors/common/refusals.h"

namespace AZUREBLOB {

// Of the Blob and the Files service.
extern const RefusalTable kRefusals;

// A signature, or a key, that the service doesn't take.
inline constexpr char kBadSignature[] = "AuthenticationFailed";

}  // namespace AZUREBLOB
