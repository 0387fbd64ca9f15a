// How files and drives are shown in all the file windows. GUI thread only, but for the sizes.
#pragma once

#include <QPixmap>

#include "common/records.h"
#include "platform/export.h"

class FlatLoading;
class QLabel;

// "0 B", "1.5 KB"; empty for a negative size.
TS_VISIBLE QString FormatSizeForFB(double bytes);
// "100byte(s)", "1.50KB".
TS_VISIBLE QString FormatSize(double value, int precision, float base);

// 16 by 16, by the name's extension.
TS_VISIBLE QPixmap fileIcon(const QString& name, FILE_ATTRIBUTE attribute);

QString BrowserImage(const char* file);  // The path of one of the library's images.

// Gives the label that image, 42 by 42; a missing one leaves it empty.
void ShowPicture(QLabel* label, const QString& path);
void PaintAmber(QWidget* header);
QLabel* MakeHeaderLabel(const char* name);
FlatLoading* MakeSpinner();  // 30 by 30, without a background.
