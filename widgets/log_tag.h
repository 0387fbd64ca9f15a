#pragma once

inline constexpr char kLogWidgets[] = "[OVUI      ]";
