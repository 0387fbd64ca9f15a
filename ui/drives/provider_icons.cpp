#include "ui/drives/provider_icons.h"

#include <QDir>
#include <QRegularExpression>

#include "common/protocol_table.h"

namespace ui {

QString providerLabel(const QString& type) {
  const ProtocolRow& row = FindProtocol(type.toStdString());
  if (*row.name) return row.name;
  static const QRegularExpression separators(R"([_\-\s]+)");
  QStringList words = type.split(separators, Qt::SkipEmptyParts);
  for (QString& word : words) word = word.left(1).toUpper() + word.mid(1);
  return words.isEmpty() ? type : words.join(' ');
}

QString providerInitials(const QString& text) {
  static const QRegularExpression others("[^A-Za-z0-9]");
  const QString letters = QString(text).remove(others);
  return letters.isEmpty() ? "?" : letters.left(2).toUpper();
}

QString providerIconAsset(const QString& type) {
  static const QDir folder(":/ui/assets/provider_icons");
  static const QStringList files = folder.entryList();
  const QString shared = FindProtocol(type.toLower().toStdString()).picture;
  for (const QString& name : {type, type.toLower(), shared}) {
    if (files.contains(name + ".png")) return "qrc" + folder.filePath(name + ".png");
  }
  return {};
}

AvatarView avatarOf(const Drive& drive) {
  constexpr const char* kPalette[] = {"brand", "brandSecondary", "success"};
  unsigned seed = 0;
  for (const QChar unit : drive.colorName.value_or(drive.type)) seed += unit.unicode();
  return {.driveId = drive.id,
          .icon = providerIconAsset(drive.type),
          .initials = providerInitials(drive.type),
          .tone = kPalette[seed % std::size(kPalette)],
          .isLocal = drive.isLocal,
          .isTeam = drive.itemType == DriveItemType::team};
}

}  // namespace ui
