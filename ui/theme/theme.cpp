#include "ui/theme/theme.h"

#include <QGuiApplication>
#include <QPalette>

namespace ui {

Theme::Theme(const BrandPalette& brand, const StateHolder<ThemeMode>& mode,
             const StateHolder<bool>& system_is_dark)
    : brand_(brand), mode_(mode), system_is_dark_(system_is_dark) {
  colors_ = from_ = to_ = wanted();
  paintWidgets();
  change_.setDuration(200);
  change_.setStartValue(0.0);
  change_.setEndValue(1.0);
  connect(&change_, &QVariantAnimation::valueChanged, this, [this](const QVariant& t) {
    colors_ = from_.lerp(to_, t.toDouble());
    emit changed();
  });
  mode.watch(this, [this] { beginChange(); });
  system_is_dark.watch(this, [this] { beginChange(); });
}

TsTextStyle Theme::mono(const TsTextStyle& style) const { return TsTextStyles::mono(style); }

QColor Theme::alpha(QColor color, double opacity) const {
  color.setAlphaF(color.alphaF() * opacity);
  return color;
}

QColor Theme::filled(const QColor& base, const QColor& overlay, bool hovered, bool focused,
                     bool pressed) const {
  return tsFilledStateColor(base, overlay, hovered, focused, pressed);
}

QColor Theme::overlay(const QColor& foreground, bool hovered, bool focused, bool pressed) const {
  return tsOverlayColor(foreground, hovered, focused, pressed);
}

TsTheme Theme::wanted() const {
  const ThemeMode mode = mode_.state();
  return mode == ThemeMode::dark || (mode == ThemeMode::system && system_is_dark_.state())
             ? buildTheme(brand_.dark, Brightness::dark)
             : buildTheme(brand_.light, Brightness::light);
}

void Theme::beginChange() {
  if (wanted().brightness == to_.brightness) return;
  change_.stop();
  from_ = colors_;
  to_ = wanted();
  paintWidgets();
  change_.start();
}

// For the file choosers, which are Qt's own.
void Theme::paintWidgets() const {
  QPalette palette(to_.surfaceRaised, to_.canvas);
  for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
    palette.setColor(role, to_.textPrimary);
    palette.setColor(QPalette::Disabled, role, to_.textMuted);
  }
  palette.setColor(QPalette::Base, to_.surface);
  palette.setColor(QPalette::AlternateBase, to_.surfaceHover);
  palette.setColor(QPalette::Highlight, to_.brand);
  palette.setColor(QPalette::HighlightedText, to_.onBrand);
  QGuiApplication::setPalette(palette);
}

}  // namespace ui
