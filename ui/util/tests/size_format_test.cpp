#include "ui/util/size_format.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/qt_support.h"

namespace ui {
namespace {

TEST(SizeFormat, ChoosesUnitAndDecimals) {
  const double petabyte = std::pow(1024, 5);
  const std::pair<double, const char*> cases[] = {
      {0, "0 B"},           {1023, "1023 B"},         {1024, "1 KB"},
      {1536, "1.5 KB"},     {100.5 * 1024, "101 KB"}, {99.96 * 1024, "100 KB"},
      {1048575, "1024 KB"}, {5 * petabyte, "5 PB"},   {5000 * petabyte, "5000 PB"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(formatSize(bytes), text);
  EXPECT_EQ(sizeScaleOf(NAN).unit, "B");
  EXPECT_EQ(formatSizePair(512 << 20, 2ll << 30), "0.5 / 2 GB");
}

}  // namespace
}  // namespace ui
