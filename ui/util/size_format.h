// Byte counts as texts. The units are not translated.
#pragma once

#include <QString>

namespace ui {

struct SizeScale {
  double scale;
  QString unit;
};

// The largest of B, KB ... PB, in steps of 1024, of which there is at least one.
SizeScale sizeScaleOf(double bytes);

QString formatSizeNumber(double number);            // "1.5", "2", "512"
QString formatSize(double bytes);                   // "1.5 KB"
QString formatSizePair(double part, double total);  // "0.5 / 2 GB", in the total's unit.

}  // namespace ui
