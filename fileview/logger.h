#pragma once

#include "common/log.h"
#include "platform/export.h"

// The host sets it, and keeps the logger alive while the library works; null logs nothing. The host
// must be compiled with -fPIC, or it sets a copy of its own.
TS_EXPORT ILog* logger;

inline constexpr char kLogQt[] = "[QT        ]";

// Makes `logger` the one that TS_LOG writes to. Called wherever work starts.
void FollowHostLogger();
