// Some folders of a cloud drive hold only others: the user's own files and what is shared with him,
// say, or a company's sites. A program that makes a file there must hear at once that it can't, or
// `mv` would delete the only other copy.
#pragma once

#include "common/records.h"

// In a folder's record.
inline constexpr unsigned kAttrTakesNoFiles = 0x1000;

// A bit of IProtocol_V2::GetFeature: the connector's root is one, whatever the record of a drive's
// root says.
inline constexpr unsigned long long kFeatureRootTakesNoFiles = 0x200000;
