// The colours and text styles of the light and the dark theme, as plain values.
#pragma once

#include <QColor>

#include "ui/state/view.h"

namespace ui {

struct BrandColors;

enum class Brightness { light, dark };

struct TsShadow {
  Q_GADGET
 public:
  TS_FIELD(QColor, color)
  TS_FIELD(double, y)
  TS_FIELD(double, blur)
};

struct TsTheme {
  // Every colour and the shadows in between; the brightness changes halfway.
  TsTheme lerp(const TsTheme& other, double t) const;

  QColor canvas, surface, surfaceRaised, surfaceHover, border, borderStrong;
  QColor textPrimary, textSecondary, textMuted;
  QColor brand, brandSecondary, onBrand, brandSoft, focusRing;
  QColor appleButton, onAppleButton;
  QColor success, warning, danger, onDanger, scrim;
  TsShadow shadows[2];
  Brightness brightness;
};

TsTheme buildTheme(const BrandColors& brand, Brightness brightness);

// A filled control's colour: `overlay` laid over `base`, a layer or two for each state.
QColor tsFilledStateColor(QColor base, const QColor& overlay, bool hovered, bool focused,
                          bool pressed);
// What lies over a control without a fill: its foreground, faintly, or nothing.
QColor tsOverlayColor(QColor foreground, bool hovered, bool focused, bool pressed);

struct TsTextStyle {
  Q_GADGET
 public:
  TS_FIELD(QString, family)
  TS_FIELD(int, size)        // Qt draws whole pixels only.
  TS_FIELD(int, weight)      // A QFont::Weight.
  TS_FIELD(int, lineHeight)  // In pixels.
  TS_FIELD(double, letterSpacing)
  TS_FIELD(QString, tone)  // The name of its colour in the theme.
};

struct TsTextStyles {
  TsTextStyles();  // In the system's font.
  static TsTextStyle mono(TsTextStyle style);

  TsTextStyle titleLarge, headlineSmall, titleMedium, titleSmall;
  TsTextStyle bodyLarge, bodyMedium, bodySmall;
  TsTextStyle labelLarge, labelMedium, labelSmall;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::TsShadow)
Q_DECLARE_METATYPE(ui::TsTextStyle)
