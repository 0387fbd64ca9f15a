#pragma once

inline constexpr char kLogAuth[] = "[AUTH      ]";
