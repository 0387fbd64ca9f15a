#pragma once

namespace ui {

// A colour of the theme, by its name there. QML draws it as `theme[tone]`.
namespace tone {
inline constexpr char kPrimary[] = "textPrimary";
inline constexpr char kSecondary[] = "textSecondary";
inline constexpr char kMuted[] = "textMuted";
inline constexpr char kBrand[] = "brand";
inline constexpr char kSuccess[] = "success";
inline constexpr char kWarning[] = "warning";
inline constexpr char kDanger[] = "danger";
}  // namespace tone

}  // namespace ui
