#include "ui/util/size_format.h"

#include <cmath>

namespace ui {

SizeScale sizeScaleOf(double bytes) {
  SizeScale result{1, "B"};
  for (const char* unit : {"KB", "MB", "GB", "TB", "PB"}) {
    if (!(bytes / result.scale >= 1024)) break;
    result = {result.scale * 1024, unit};
  }
  return result;
}

QString formatSizeNumber(double number) {
  if (number >= 100) return QString::number(std::round(number), 'f', 0);
  QString text = QString::number(number, 'f', 1);
  if (text.endsWith(".0")) text.chop(2);
  return text;
}

QString formatSize(double bytes) {
  const auto [scale, unit] = sizeScaleOf(bytes);
  return formatSizeNumber(bytes / scale) + ' ' + unit;
}

QString formatSizePair(double part, double total) {
  return formatSizeNumber(part / sizeScaleOf(total).scale) + " / " + formatSize(total);
}

}  // namespace ui
