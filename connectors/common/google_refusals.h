#pragma once

#include "connectors/common/refusals.h"

// Of Google Drive and Google Cloud Storage.
extern const RefusalTable kGoogleRefusals;
