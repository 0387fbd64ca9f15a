#include "fileview/app/ts_event.h"

#include <array>

QEvent::Type TSEventType(TSAppEvent id) {
  static const auto types = [] {
    std::array<int, TSAPP_LAST + 1> numbers;
    for (int& number : numbers) number = QEvent::registerEventType();
    return numbers;
  }();
  return static_cast<QEvent::Type>(types.at(id));
}
