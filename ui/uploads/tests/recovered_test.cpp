#include <gmock/gmock.h>

#include <fstream>

#include "common/json_of.h"
#include "tests/support/support.h"
#include "ui/desktop/tests/fake_desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/state/tests/loop.h"
#include "ui/uploads/recovered_uploads.h"
#include "ui/uploads/recovered_uploads_host.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using namespace ui;
using testing::ElementsAre;
using testing::HasSubstr;

class Recovered : public testing::Test {
 protected:
  void Journal(const std::string& batch, const std::string& line) {
    const std::string path = root_ / ("Work/" + batch + "/kept.jsonl");
    WriteFile(path, (Exists(path) ? ReadFile(path) : "") + line + "\n");
  }
  void Keep(const std::string& batch, const std::string& name) {
    WriteFile(root_ / ("Work/" + batch + "/" + name), "unsent");
    Journal(batch,
            JsonOf({{"event", "kept"}, {"path", "/" + name}, {"file", name}, {"drive", "Work"}})
                .ToText());
  }
  void Show() {
    host_.emplace(RecoveredUploadsHost::Needs{root(), l10n_, dialogs_, desktop_, active_, recheck_,
                                              signed_in_});
  }
  std::vector<std::string> AwaitDialog() {
    if (!RunUntil([&] { return dialogs_.top_alert(); })) return {};
    std::vector<std::string> paragraphs;
    for (const AlertText& text : dialogs_.top_alert()->alert().texts)
      paragraphs.push_back(text.text.toStdString());
    return paragraphs;
  }
  bool AwaitSeen(const std::string& batch) {
    return RunUntil([&] { return Exists(root_ / ("Work/" + batch + "/.seen")); });
  }
  QString root() const { return QString::fromStdString(root_.path()); }

  const TempDir root_;
  const LocalizationScope l10n_{std::vector{Locale{"en"}}};
  Dialogs dialogs_;
  FakeDesktop desktop_;
  Value<bool> active_;
  Observable recheck_;
  const Value<bool> signed_in_{true};
  std::optional<RecoveredUploadsHost> host_;
};

TEST_F(Recovered, ABatchIsToldOnceAndNotesAboutTheServerAloneAreNot) {
  Journal("1", R"({"event":"server","server":"left"})");
  EXPECT_FALSE(scanRecoveredUploads(root()));
  Journal("2", "cut of");
  Keep("2", "a");
  Show();
  EXPECT_THAT(AwaitDialog(),
              ElementsAre(HasSubstr("before 1 file"), HasSubstr("For 1, a cut-off")));
  dialogs_.top()->close("recoveredUploads.open");
  EXPECT_TRUE(RunUntil([&] { return desktop_.opened == QStringList(root()); }));
  EXPECT_TRUE(RunUntil([&] { return !scanRecoveredUploads(root()); }));
}

TEST_F(Recovered, TheFolderIsNamedWhereNoProgramOpensIt) {
  Keep("1", "a");
  desktop_.opens = false;
  Show();
  ASSERT_THAT(AwaitDialog(), ElementsAre(HasSubstr("before 1 file")));
  dialogs_.top()->close("recoveredUploads.open");
  EXPECT_THAT(AwaitDialog(), ElementsAre(root_.path()));
}

TEST_F(Recovered, WhatIsKeptWhileTheDialogIsOpenOrLaterIsToldToo) {
  Keep("1", "a");
  Show();
  ASSERT_THAT(AwaitDialog(), ElementsAre(HasSubstr("before 1 file")));
  Keep("1", "b");
  EXPECT_TRUE(RunUntil(
      [&] { return dialogs_.top_alert()->alert().texts.at(0).text.contains("before 2 file"); }));
  EXPECT_EQ(dialogs_.state().size(), 1);
  Keep("1", "c");
  dialogs_.top()->dismiss();
  ASSERT_THAT(AwaitDialog(), ElementsAre(HasSubstr("before 3 file")));
  dialogs_.top()->dismiss();
  ASSERT_TRUE(AwaitSeen("1"));

  Journal("2", R"({"event":"not_kept","path":"/c"})");
  EXPECT_THAT(AwaitDialog(), ElementsAre(HasSubstr("1 could not be kept")));
}

TEST_F(Recovered, ABatchThatCannotBeMarkedIsToldOnceAllTheSame) {
  Keep("1", "a");
  std::filesystem::create_symlink("no folder/file", root_ / "Work/1/.seen");
  Show();
  ASSERT_THAT(AwaitDialog(), ElementsAre(HasSubstr("before 1 file")));
  dialogs_.top()->dismiss();
  EXPECT_FALSE(RunUntil([&] { return dialogs_.top_alert(); }, 300ms));
}

TEST_F(Recovered, AFileWhoseCopyEndsAfterItsBatchWasToldIsToldToo) {
  Show();
  Settle();
  Keep("1", "a");
  ASSERT_THAT(AwaitDialog(), ElementsAre(HasSubstr("before 1 file")));
  dialogs_.top()->dismiss();
  ASSERT_TRUE(AwaitSeen("1"));
  EXPECT_FALSE(RunUntil([&] { return dialogs_.top_alert(); }, 300ms));
  Journal("1", R"({"event":"kept","path":"/long copy","file":"long copy","drive":"Work"})");
  std::filesystem::remove(root_ / "Work/1/.seen");
  EXPECT_THAT(AwaitDialog(), ElementsAre(HasSubstr("before 2 file")));
}

TEST_F(Recovered, TheNewestCopyThatIsStillThereIsFound) {
  for (const char* batch : {"1", "2", "3"}) Keep(batch, "docs/a");
  Journal("4", R"({"event":"kept","path":"/docs/a","file":"kept.jsonl","drive":"Other"})");
  std::filesystem::remove(root_ / "Work/3/docs/a");
  Keep("1", "b");
  Keep("1", "saved again");
  Journal("2", R"({"event":"not_kept","path":"/saved again"})");
  const QHash<QString, QString> copies =
      findRecoveredUploads(root(), {"Work/docs/a", "Work/b", "Work/saved again", "Work/docs/b",
                                    "Work", "/docs/a", "Other/docs/a"});
  EXPECT_EQ(copies, (QHash<QString, QString>{{"Work/docs/a", root() + "/Work/2/docs/a"},
                                             {"Work/b", root() + "/Work/1/b"}}));
}

}  // namespace
}  // namespace test
