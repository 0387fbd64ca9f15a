#include "ui/helper/helper_wire.h"

#include <QtEndian>

#include "common/places.h"
#include "common/text.h"

namespace ui {
namespace {

constexpr size_t kHeaderSize = 4;
constexpr size_t kLargestBody = 1024 * 1024;

}  // namespace

std::string buildHelperSocketName(const std::string& user, bool tray) {
  return GetSocketPath("Tessara3_" + user + (tray ? "_TRAY" : ""));
}

std::string helperUiSocketName() { return buildHelperSocketName(OrEmpty(getenv("USER"))); }

std::string helperTraySocketName() { return buildHelperSocketName(OrEmpty(getenv("USER")), true); }

QString helperTranslationsDir() { return QString::fromStdString(GetSettingsPath("languages")); }

std::string encodeHelperFrame(const JsonObject& message) {
  const QString text = QString::fromStdString(message.ToText());
  std::string frame(kHeaderSize + 2 * text.size(), '\0');
  qToBigEndian<quint32>(2 * text.size(), frame.data());
  qToBigEndian<quint16>(text.utf16(), text.size(), frame.data() + kHeaderSize);
  return frame;
}

QStringList HelperFrameDecoder::add(std::string_view bytes) {
  held_ += bytes;
  QStringList bodies;
  while (held_.size() >= kHeaderSize) {
    const size_t size = qFromBigEndian<quint32>(held_.data());
    const std::string length = "프레임 길이 " + std::to_string(size);
    if (size > kLargestBody) {
      throw HelperFrameError(length + " 가 상한 " + std::to_string(kLargestBody) + " 를 넘는다");
    }
    if (size % 2 != 0) throw HelperFrameError(length + " 가 홀수다 — UTF-16 본문이 아니다");
    if (held_.size() < kHeaderSize + size) break;
    QString body(static_cast<int>(size / 2), Qt::Uninitialized);
    qFromBigEndian<quint16>(held_.data() + kHeaderSize, body.size(), body.data());
    bodies << body;
    held_.erase(0, kHeaderSize + size);
  }
  return bodies;
}

}  // namespace ui
