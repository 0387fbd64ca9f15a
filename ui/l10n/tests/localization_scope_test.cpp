#include "ui/l10n/localization_scope.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QQmlComponent>
#include <QQmlEngine>
#include <QQuickItem>

#include "tests/support/support.h"
#include "ui/l10n/tests/bracketed_language.h"

namespace ui {
namespace {

class LocalizationScopeTest : public testing::Test {
 protected:
  LocalizationScopeTest() { scope_.exposeTo(engine_); }

  std::unique_ptr<QQuickItem> load(const QByteArray& members) {
    QQmlComponent component(&engine_);
    component.setData("import QtQuick 2.15\nItem {" + members + "}", {});
    std::unique_ptr<QQuickItem> item(qobject_cast<QQuickItem*>(component.create()));
    EXPECT_EQ(component.errorString().toStdString(), "");
    return item;
  }

  LocalizationScope scope_{{{"pt"}}};
  QQmlEngine engine_;
};

TEST_F(LocalizationScopeTest, BindingsFollowTheLanguage) {
  const auto item = load(R"(
      property string texts: l10n.commonCancel + "|" + l10n.rightToLeft
      property string counts: l10n.browseStatusCounts(2, 1)
      property string time: l10n.browseModifiedAt(when, when)
      property date when: new Date(2025, 2, 14, 15, 7))");
  ASSERT_TRUE(item);
  const auto shown = [&](const char* name) {
    return item->property(name).toString().toStdString();
  };
  EXPECT_EQ(shown("counts"), "2 folders · 1 file");

  scope_.setLocale(Locale{"de"});
  EXPECT_EQ(shown("time"), "14.3.2025 15:07");
  EXPECT_EQ(QCoreApplication::translate("QPlatformTheme", "Cancel"), "Abbrechen");

  scope_.setLocale(Locale{"iw"});
  EXPECT_EQ(shown("texts"), scope_.texts().commonCancel().toStdString() + "|true");

  scope_.setLocale(Locale{"zh", "Hant"});
  EXPECT_EQ(QCoreApplication::translate("QPlatformTheme", "Close"), "關閉");

  scope_.setLocale(std::nullopt);
  EXPECT_EQ(shown("texts"), "Cancel|false");
  EXPECT_EQ(shown("time"), "3/14/2025 15:07");
  EXPECT_EQ(QCoreApplication::translate("QPlatformTheme", "Cancel"), "Cancel");
}

TEST_F(LocalizationScopeTest, TheBracketedLanguageShowsForgottenLiterals) {
  const auto item = load(R"(
      Text { text: l10n.driveGroupCount(l10n.driveGroupRecent, 3) + " · 12" }
      Text { text: "Hidden"; visible: false }
      Item { Text { text: l10n.navAbout + " us" } })");
  ASSERT_TRUE(item);
  scope_.setTexts(test::bracketedLanguage());
  EXPECT_EQ(test::unbracketedTexts(*item).join('|').toStdString(), "⟦About⟧ us");
}

TEST(CheckQmlTest, RefusesWhatFitsNoKey) {
  const std::pair<const char*, bool> cases[] = {
      {"l10n.navDrives + l10n.browseDragCount(2)", true},
      {"l10n.navDrivez", false},
      {"l10n.navDrives()", false},
      {"l10n.browseDragCount", false},
  };
  for (const auto& [binding, good] : cases) {
    const test::TempDir folder;
    test::WriteFile(folder / "page/Page.qml", std::string("Text { text: ") + binding + " }");
    const platform::ToolResult result = test::Shell("cmake -D FOLDER=" + folder.path() + " -P " +
                                                    test::SourcePath("ui/l10n/check_keys.cmake"));
    EXPECT_EQ(result.status == 0, good) << binding;
  }
}

}  // namespace
}  // namespace ui
