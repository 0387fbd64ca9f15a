// Free names: "report.pdf" becomes "report (1).pdf", with a number above every one in use.
#pragma once

#include <QHash>
#include <QSet>
#include <QString>

namespace ui {

// The same text for names that a server may take for one: in another case or normal form.
QString remoteNameKey(const QString& name);

// The names taken in one folder.
class ConflictNameResolver {
 public:
  enum class Compare { exact, likeAServer };

  explicit ConflictNameResolver(Compare compare = Compare::likeAServer) : compare_(compare) {}

  void add(const QString& name);
  bool contains(const QString& name) const { return taken_.contains(keyOf(name)); }
  // The name itself when it is free.
  QString resolve(const QString& name) const;
  // The same, and it is taken afterwards.
  QString claim(const QString& name);
  // One free name for each, in order. No name loses its place to another's numbered form.
  QStringList claimBatch(const QStringList& names);

 private:
  QString keyOf(const QString& name) const;

  Compare compare_;
  QSet<QString> taken_;
  QHash<QString, qint64> highest_;  // By the key of the name without its number.
};

// "<name>.<purpose>-<8 hex digits>", with the name cut where the whole would be too long.
QString temporaryNameFor(const QString& name, const char* purpose);

}  // namespace ui
