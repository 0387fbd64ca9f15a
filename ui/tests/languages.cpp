#include "ui/tests/languages.h"

#include <gtest/gtest.h>

#include <QDirIterator>
#include <QQuickItem>
#include <QQuickWindow>
#include <QRegularExpression>
#include <QSet>
#include <map>

#include "tests/support/support.h"
#include "ui/l10n/localization_scope.h"
#include "ui/l10n/tests/bracketed_language.h"
#include "ui/tests/driver.h"

namespace test {
namespace {

// The quoted texts of the QML files that are no key and no name of an icon.
QSet<QString> qmlLiterals() {
  QSet<QString> literals;
  QDirIterator files(QString::fromStdString(SourcePath("ui/screens")), {"*.qml"}, QDir::Files,
                     QDirIterator::Subdirectories);
  while (files.hasNext()) {
    if (files.next().contains("/tests/")) continue;
    const QString source = QString::fromStdString(ReadFile(files.filePath().toStdString()));
    auto matches = QRegularExpression(R"re("[a-z][\w.]*"|"([^"\n]*)"|//.*)re").globalMatch(source);
    while (matches.hasNext()) literals << matches.next().captured(1);
  }
  return literals - QSet<QString>{"Tessara", "G", "GB"};  // The same in every language.
}

bool leavesItsPlace(const QQuickItem& label) {
  const bool whole = !label.property("truncated").toBool();
  if (whole && label.property("contentWidth").toDouble() > label.width() + 1) return true;
  for (const QQuickItem* around = label.parentItem(); around; around = around->parentItem()) {
    if (around->width() <= 0) continue;
    const QRectF place = label.mapRectToItem(around, QRectF(QPointF(), label.size()));
    if (place.left() < -1 || place.right() > around->width() + 1) return true;
  }
  return false;
}

// Where one or two lines are all that a text gets, and a path, which a date may follow.
bool mayBeCut(const QQuickItem* label) {
  if (label->property("text").toString().startsWith('/')) return true;
  static const QRegularExpression keys(R"(^login\.statusText$)");
  while (label && label->objectName().isEmpty()) label = label->parentItem();
  return label && keys.match(label->objectName()).hasMatch();
}

void collectMisfits(const QQuickItem& item, QStringList& texts) {
  if (!item.isVisible()) return;
  if (item.inherits("QQuickText") && item.property("textStyle").isValid()) {
    const QString text = item.property("text").toString();
    const bool readable = !item.property("truncated").toBool() ||
                          (mayBeCut(&item) && item.property("tooltip").toString().contains(text));
    if (!text.isEmpty() && (!readable || leavesItsPlace(item))) texts << text;
  }
  for (const QQuickItem* child : item.childItems()) collectMisfits(*child, texts);
}

// The texts that no catalogue has given.
QStringList otherTexts(Driver& ui, ui::LocalizationScope& l10n) {
  l10n.setTexts(bracketedLanguage());
  ui.flush();
  return unbracketedTexts(*ui.window().contentItem());
}

}  // namespace

void expectFitsInEveryLanguage(Driver& ui, ui::LocalizationScope& l10n, const QString& state) {
  const ui::AppLocalizations language = l10n.texts();
  const QSize size = ui.window().size();
  ui.resize(900, 600);

  QStringList data = otherTexts(ui, l10n);
  std::map<QString, QStringList> misfits;
  for (const ui::Locale& locale : ui::supportedLocales()) {
    const QString name = locale.toString();
    l10n.setLocale(locale);
    ui.flush();
    collectMisfits(*ui.window().contentItem(), misfits[name]);
    if (QStringList{"de", "fi", "he", "hy", "ja", "ru", "zh_Hant"}.contains(name)) {
      ui.picture("languages", state + "-" + name);
    }
  }
  data += otherTexts(ui, l10n);  // Some may have come meanwhile.

  for (auto& [name, texts] : misfits) {
    for (const QString& text : data) texts.removeAll(text);
    EXPECT_EQ(texts.join('|').toStdString(), "") << qPrintable(state + " in " + name);
  }
  static const QSet<QString> literals = qmlLiterals();
  for (const QString& text : data) {
    EXPECT_FALSE(literals.contains(text)) << "Not from the catalogue: " << text.toStdString();
  }

  l10n.setTexts(language);
  ui.resize(size.width(), size.height());
}

}  // namespace test
