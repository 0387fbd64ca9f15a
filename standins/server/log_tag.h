#pragma once

inline constexpr char kLogServer[] = "[SERVER    ]";
