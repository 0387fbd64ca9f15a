#include "ui/browse/conflict_name_resolver.h"

#include <QRegularExpression>
#include <QStringList>

#include "common/crypto.h"
#include "platform/unicode.h"

namespace ui {
namespace {

struct NameParts {
  QString stem;
  qint64 number = 0;
  QString extension;  // From the first dot on, so ".tar.gz" stays whole.
};

NameParts splitName(const QString& name) {
  // More digits than these might not fit a number; they count as part of the stem.
  static const QRegularExpression suffix(R"(\A(.+) \((\d{1,18})\)\z)",
                                         QRegularExpression::DotMatchesEverythingOption);
  const int dot = name.indexOf('.', 1);
  NameParts parts{.stem = name.left(dot), .extension = dot < 0 ? QString() : name.mid(dot)};
  if (!parts.stem.endsWith(')')) return parts;
  if (const auto match = suffix.match(parts.stem); match.hasMatch()) {
    parts.number = match.captured(2).toLongLong();
    parts.stem = match.captured(1);
  }
  return parts;
}

}  // namespace

QString remoteNameKey(const QString& name) {
  return QString::fromStdString(platform::ToLower(unicodeNFC(name.toStdString())));
}

QString ConflictNameResolver::keyOf(const QString& name) const {
  return compare_ == Compare::exact ? name : remoteNameKey(name);
}

void ConflictNameResolver::add(const QString& name) {
  taken_.insert(keyOf(name));
  if (const NameParts parts = splitName(name); parts.number > 0) {
    qint64& highest = highest_[keyOf(parts.stem + parts.extension)];
    highest = qMax(highest, parts.number);
  }
}

QString ConflictNameResolver::resolve(const QString& name) const {
  const NameParts parts = splitName(name);
  qint64 number = qMax(parts.number, highest_.value(keyOf(parts.stem + parts.extension)));
  QString free = name;
  while (contains(free))
    free = parts.stem + " (" + QString::number(++number) + ")" + parts.extension;
  return free;
}

QString ConflictNameResolver::claim(const QString& name) {
  const QString free = resolve(name);
  add(free);
  return free;
}

QStringList ConflictNameResolver::claimBatch(const QStringList& names) {
  QStringList claimed;
  for (const QString& name : names) claimed.append(contains(name) ? QString() : claim(name));
  for (int i = 0; i < names.size(); ++i) {
    if (claimed[i].isNull()) claimed[i] = claim(names[i]);
  }
  return claimed;
}

QString temporaryNameFor(const QString& name, const char* purpose) {
  constexpr int kLongestHead = 200;  // In bytes; most disks take 255.
  QString head = name;
  while (head.toUtf8().size() > kLongestHead)
    head.chop(std::as_const(head).back().isLowSurrogate() ? 2 : 1);
  return head + '.' + purpose + '-' + QString::fromStdString(NewUUID().substr(0, 8));
}

}  // namespace ui
