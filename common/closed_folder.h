// Some folders of a cloud drive hold only others: the user's own files and what is shared with him,
// say, or a company's sites. And some folders and files are shared for reading. A program must hear
// at once that it can't write there, or `mv` would delete the only other copy.
#pragma once

#include "common/records.h"

// In a folder's record, and in a file's.
inline constexpr unsigned kAttrTakesNoFiles = 0x1000;
inline constexpr unsigned kAttrTakesNoChanges = 0x2000;

// A bit of IProtocol_V2::GetFeature: the connector's root is one, whatever the record of a drive's
// root says.
inline constexpr unsigned long long kFeatureRootTakesNoFiles = 0x200000;
