// The theme in force: `theme` in every QML file. A change of brightness takes 200 ms.
#pragma once

#include <QVariantAnimation>

#include "ui/flavor/flavor.h"
#include "ui/prefs/theme_mode.h"
#include "ui/theme/app_theme.h"

#define TS_THEME_COLOR(name)                       \
  Q_PROPERTY(QColor name READ name NOTIFY changed) \
  QColor name() const { return colors_.name; }
#define TS_THEME_STYLE(name)                          \
  Q_PROPERTY(ui::TsTextStyle name READ name CONSTANT) \
  TsTextStyle name() const { return styles_.name; }

namespace ui {

class Theme : public QObject {
  Q_OBJECT
  Q_PROPERTY(bool dark READ dark NOTIFY changed)
  Q_PROPERTY(QVariantList shadows READ shadows NOTIFY changed)
  Q_PROPERTY(QString iconFamily READ iconFamily CONSTANT)

 public:
  Theme(const BrandPalette& brand, const StateHolder<ThemeMode>& mode,
        const StateHolder<bool>& system_is_dark);

  bool dark() const { return colors_.brightness == Brightness::dark; }
  bool changing() const { return change_.state() == QAbstractAnimation::Running; }
  QVariantList shadows() const { return toVariantList(colors_.shadows); }
  QString iconFamily() const { return "Material Icons"; }

  TS_THEME_COLOR(canvas)
  TS_THEME_COLOR(surface)
  TS_THEME_COLOR(surfaceRaised)
  TS_THEME_COLOR(surfaceHover)
  TS_THEME_COLOR(border)
  TS_THEME_COLOR(borderStrong)
  TS_THEME_COLOR(textPrimary)
  TS_THEME_COLOR(textSecondary)
  TS_THEME_COLOR(textMuted)
  TS_THEME_COLOR(brand)
  TS_THEME_COLOR(brandSecondary)
  TS_THEME_COLOR(onBrand)
  TS_THEME_COLOR(brandSoft)
  TS_THEME_COLOR(focusRing)
  TS_THEME_COLOR(appleButton)
  TS_THEME_COLOR(onAppleButton)
  TS_THEME_COLOR(success)
  TS_THEME_COLOR(warning)
  TS_THEME_COLOR(danger)
  TS_THEME_COLOR(onDanger)
  TS_THEME_COLOR(scrim)

  TS_THEME_STYLE(titleLarge)
  TS_THEME_STYLE(headlineSmall)
  TS_THEME_STYLE(titleMedium)
  TS_THEME_STYLE(titleSmall)
  TS_THEME_STYLE(bodyLarge)
  TS_THEME_STYLE(bodyMedium)
  TS_THEME_STYLE(bodySmall)
  TS_THEME_STYLE(labelLarge)
  TS_THEME_STYLE(labelMedium)
  TS_THEME_STYLE(labelSmall)

  Q_INVOKABLE ui::TsTextStyle mono(const ui::TsTextStyle& style) const;
  Q_INVOKABLE QColor alpha(QColor color, double opacity) const;
  Q_INVOKABLE QColor filled(const QColor& base, const QColor& overlay, bool hovered, bool focused,
                            bool pressed) const;
  Q_INVOKABLE QColor overlay(const QColor& foreground, bool hovered, bool focused,
                             bool pressed) const;

 signals:
  void changed();

 private:
  TsTheme wanted() const;
  void beginChange();
  void paintWidgets() const;

  const BrandPalette brand_;
  const StateHolder<ThemeMode>& mode_;
  const StateHolder<bool>& system_is_dark_;
  const TsTextStyles styles_;
  TsTheme from_, to_, colors_;
  QVariantAnimation change_;
};

}  // namespace ui
