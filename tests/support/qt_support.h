// What tests with a Qt event loop need. Their program's `main` has made a QApplication.
#pragma once

#include <QString>
#include <chrono>
#include <functional>
#include <ostream>

void PrintTo(const QString& text, std::ostream* out);

namespace test {

// Runs the event loop until `condition` holds. Whether it did in time.
[[nodiscard]] bool RunUntil(const std::function<bool()>& condition,
                            std::chrono::milliseconds timeout = std::chrono::seconds(30));

// "<build>/pictures/<page>/<state>.png", with its folder made. Pictures are for people to look at.
QString PicturePath(const QString& page, const QString& state);

}  // namespace test
