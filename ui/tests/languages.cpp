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
QSet<QString> QmlLiterals() {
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

bool LeavesItsPlace(const QQuickItem& label) {
  const bool whole = !label.property("truncated").toBool();
  if (whole && label.property("contentWidth").toDouble() > label.width() + 1) return true;
  for (const QQuickItem* around = label.parentItem(); around; around = around->parentItem()) {
    if (around->width() <= 0) continue;
    const QRectF place = label.mapRectToItem(around, QRectF(QPointF(), label.size()));
    if (place.left() < -1 || place.right() > around->width() + 1) return true;
  }
  return false;
}

// Where one or two lines are all that a text gets.
bool MayBeCut(const QQuickItem* label) {
  static const QRegularExpression keys(
      R"(^(login\.statusText|drives\.row\..*\.error|uploads\.(row|spool)\..*)$)");
  while (label && label->objectName().isEmpty()) label = label->parentItem();
  return label && keys.match(label->objectName()).hasMatch();
}

void CollectMisfits(const QQuickItem& item, QStringList& texts) {
  if (!item.isVisible()) return;
  if (item.inherits("QQuickText") && item.property("textStyle").isValid()) {
    const QString text = item.property("text").toString();
    const bool readable = !item.property("truncated").toBool() ||
                          (MayBeCut(&item) && item.property("tooltip").toString().contains(text));
    if (!text.isEmpty() && (!readable || LeavesItsPlace(item))) texts << text;
  }
  for (const QQuickItem* child : item.childItems()) CollectMisfits(*child, texts);
}

// The texts that no catalogue has given.
QStringList OtherTexts(Driver& ui, ui::LocalizationScope& l10n) {
  l10n.SetTexts(BracketedLanguage());
  ui.Flush();
  return UnbracketedTexts(*ui.window().contentItem());
}

}  // namespace

void ExpectFitsInEveryLanguage(Driver& ui, ui::LocalizationScope& l10n, const QString& state) {
  const ui::AppLocalizations language = l10n.texts();
  const QSize size = ui.window().size();
  ui.Resize(900, 600);

  QStringList data = OtherTexts(ui, l10n);
  std::map<QString, QStringList> misfits;
  for (const ui::Locale& locale : ui::supportedLocales()) {
    const QString name = locale.toString();
    l10n.SetLocale(locale);
    ui.Flush();
    CollectMisfits(*ui.window().contentItem(), misfits[name]);
    if (QStringList{"de", "fi", "he", "hy", "ja", "ru", "zh_Hant"}.contains(name)) {
      ui.Picture("languages", state + "-" + name);
    }
  }
  data += OtherTexts(ui, l10n);  // Some may have come meanwhile.

  for (auto& [name, texts] : misfits) {
    for (const QString& text : data) texts.removeAll(text);
    EXPECT_EQ(texts.join('|').toStdString(), "") << qPrintable(state + " in " + name);
  }
  static const QSet<QString> literals = QmlLiterals();
  for (const QString& text : data) {
    EXPECT_FALSE(literals.contains(text)) << "Not from the catalogue: " << text.toStdString();
  }

  l10n.SetTexts(language);
  ui.Resize(size.width(), size.height());
}

}  // namespace test
