#include "ui/theme/theme.h"

#include <gtest/gtest.h>

#include <QFontInfo>
#include <QFontMetrics>

#include "ui/state/tests/loop.h"

namespace ui {
namespace {

const BrandPalette kBrand = Flavor().brand;

TEST(Theme, HalfwayTheColoursAreBetweenAndTheBrightnessIsTheNewOne) {
  const TsTheme half = buildTheme(kBrand.light, Brightness::light)
                           .lerp(buildTheme(kBrand.dark, Brightness::dark), 0.5);
  EXPECT_EQ(half.brightness, Brightness::dark);
  EXPECT_NEAR(half.canvas.red(), (0xF6 + 0x0E) / 2, 1);
  EXPECT_NEAR(half.border.alpha(), (0xFF + 0x12) / 2, 1);
  EXPECT_EQ(half.shadows[1].blur, 22);
}

TEST(Theme, APressedButtonHasTwoLayersOverItsHoverLayer) {
  EXPECT_NEAR(tsFilledStateColor(Qt::black, Qt::white, true, false, true).redF(),
              1 - 0.92 * 0.84 * 0.84, 0.002);
}

TEST(Theme, FollowsTheSystemOnlyWhenAskedAndCanTurnBackMidway) {
  Value<ThemeMode> mode(ThemeMode::light);
  Value<bool> system_is_dark(false);
  const Theme theme(kBrand, mode, system_is_dark);
  system_is_dark.set(true);
  EXPECT_FALSE(theme.changing());
  mode.set(ThemeMode::system);
  ASSERT_TRUE(test::RunUntil([&] { return theme.dark(); }));
  system_is_dark.set(false);
  ASSERT_TRUE(test::RunUntil([&] { return !theme.changing(); }));
  EXPECT_EQ(theme.canvas().name(), "#f6f7f9");
}

TEST(Theme, ItsFontsAreOnThisMachine) {
  const Value<ThemeMode> mode;
  const Value<bool> system_is_dark;
  const Theme theme(kBrand, mode, system_is_dark);
  EXPECT_EQ(QFontInfo(QFont(theme.iconFamily())).family(), theme.iconFamily());
  const QFontMetrics mono(QFont(theme.mono(theme.bodySmall()).family));
  EXPECT_EQ(mono.horizontalAdvance("iii"), mono.horizontalAdvance("WWW"));
}

}  // namespace
}  // namespace ui
