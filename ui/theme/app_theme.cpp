#include "ui/theme/app_theme.h"

#include <QFontInfo>
#include <QGuiApplication>
#include <cmath>

#include "ui/flavor/flavor.h"
#include "ui/shell/tone.h"

namespace ui {
namespace {

QColor mixColors(const QColor& from, const QColor& to, double t) {
  const auto mix = [t](double a, double b) { return qBound(0.0, std::lerp(a, b, t), 1.0); };
  return QColor::fromRgbF(mix(from.redF(), to.redF()), mix(from.greenF(), to.greenF()),
                          mix(from.blueF(), to.blueF()), mix(from.alphaF(), to.alphaF()));
}

TsTextStyle style(double size, QFont::Weight weight, double line_height, double letter_spacing,
                  const char* tone) {
  return {QGuiApplication::font().family(), qRound(size),   weight,
          qRound(size * line_height),       letter_spacing, tone};
}

}  // namespace

TsTheme buildTheme(const BrandColors& brand, Brightness brightness) {
  const bool dark = brightness == Brightness::dark;
  const auto pick = [dark](QRgb in_light, QRgb in_dark) {
    return QColor::fromRgba(dark ? in_dark : in_light);
  };
  return {
      .canvas = pick(0xFFF6F7F9, 0xFF0E1116),
      .surface = pick(0xFFFFFFFF, 0xFF161A21),
      .surfaceRaised = pick(0xFFFFFFFF, 0xFF1C212A),
      .surfaceHover = pick(0xFFF2F4F7, 0xFF1F2530),
      .border = pick(0xFFE7EAEF, 0x12FFFFFF),
      .borderStrong = pick(0xFFD8DDE5, 0x21FFFFFF),
      .textPrimary = pick(0xFF11151B, 0xFFE9EDF3),
      .textSecondary = pick(0xFF5B6573, 0xFF9AA5B4),
      .textMuted = pick(0xFF8C96A5, 0xFF6A7482),
      .brand = QColor::fromRgba(brand.primary),
      .brandSecondary = QColor::fromRgba(brand.secondary),
      .onBrand = QColor::fromRgba(brand.onPrimary),
      .brandSoft = QColor::fromRgba(brand.primarySoft),
      .focusRing = QColor::fromRgba(brand.focusRing),
      .appleButton = pick(0xFF000000, 0xFFFFFFFF),
      .onAppleButton = pick(0xFFFFFFFF, 0xFF0E1116),
      .success = pick(0xFF16A34A, 0xFF3DD68C),
      .warning = pick(0xFFD97706, 0xFFF5B544),
      .danger = pick(0xFFDC2626, 0xFFFF6B6B),
      .onDanger = pick(0xFFFFFFFF, 0xFF0E1116),
      .scrim = pick(0x590F141C, 0x8C000000),
      .shadows = {{pick(0x0D101828, 0x80000000), 1, 2},
                  {pick(0x0F101828, 0x47000000), dark ? 8.0 : 6.0, dark ? 24.0 : 20.0}},
      .brightness = brightness,
  };
}

TsTheme TsTheme::lerp(const TsTheme& other, double t) const {
  using T = TsTheme;
  TsTheme between = *this;
  for (QColor T::*color :
       {&T::canvas,         &T::surface,     &T::surfaceRaised, &T::surfaceHover, &T::border,
        &T::borderStrong,   &T::textPrimary, &T::textSecondary, &T::textMuted,    &T::brand,
        &T::brandSecondary, &T::onBrand,     &T::brandSoft,     &T::focusRing,    &T::appleButton,
        &T::onAppleButton,  &T::success,     &T::warning,       &T::danger,       &T::onDanger,
        &T::scrim}) {
    between.*color = mixColors(this->*color, other.*color, t);
  }
  for (size_t i = 0; i < std::size(shadows); ++i) {
    const TsShadow &from = shadows[i], &to = other.shadows[i];
    between.shadows[i] = {mixColors(from.color, to.color, t), std::lerp(from.y, to.y, t),
                          std::lerp(from.blur, to.blur, t)};
  }
  if (!(t < 0.5)) between.brightness = other.brightness;
  return between;
}

QColor tsFilledStateColor(QColor base, const QColor& overlay, bool hovered, bool focused,
                          bool pressed) {
  if (hovered) base = mixColors(base, overlay, 0.08);
  if (focused) base = mixColors(base, overlay, 0.10);
  if (pressed) base = mixColors(mixColors(base, overlay, 0.16), overlay, 0.16);
  return base;
}

QColor tsOverlayColor(QColor foreground, bool hovered, bool focused, bool pressed) {
  foreground.setAlphaF(pressed ? 0.16 : hovered ? 0.08 : focused ? 0.10 : 0);
  return foreground;
}

TsTextStyles::TsTextStyles()
    : titleLarge(style(19, QFont::Bold, 1.3, -0.38, tone::kPrimary)),
      headlineSmall(style(16, QFont::Bold, 1.35, -0.32, tone::kPrimary)),
      titleMedium(style(14.5, QFont::DemiBold, 1.35, -0.174, tone::kPrimary)),
      titleSmall(style(13.5, QFont::Bold, 1.4, -0.135, tone::kPrimary)),
      bodyLarge(style(13.5, QFont::Normal, 1.5, 0, tone::kPrimary)),
      bodyMedium(style(13, QFont::Normal, 1.5, 0, tone::kPrimary)),
      bodySmall(style(12, QFont::Normal, 1.45, 0, tone::kMuted)),
      labelLarge(style(13, QFont::DemiBold, 1.2, 0, tone::kPrimary)),
      labelMedium(style(12, QFont::Medium, 1.4, 0, tone::kSecondary)),
      labelSmall(style(10.5, QFont::ExtraBold, 1.2, 1.155, tone::kMuted)) {
  QFont::insertSubstitutions(bodyMedium.family, {"Pretendard", "Inter"});
}

TsTextStyle TsTextStyles::mono(TsTextStyle style) {
  // Asked for a family that it lacks, fontconfig gives the usual font and no fall-back is tried.
  static const QString family = [] {
    for (const char* name : {"SF Mono", "SFMono-Regular", "Menlo", "Consolas"}) {
      if (QFontInfo(QFont(name)).family() == name) return name;
    }
    return "monospace";
  }();
  style.family = family;
  return style;
}

}  // namespace ui
