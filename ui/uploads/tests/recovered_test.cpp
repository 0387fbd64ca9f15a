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
  void journal(const std::string& batch, const std::string& line) {
    const std::string path = root_ / ("Work/" + batch + "/kept.jsonl");
    WriteFile(path, (Exists(path) ? ReadFile(path) : "") + line + "\n");
  }
  void keep(const std::string& batch, const std::string& name) {
    WriteFile(root_ / ("Work/" + batch + "/" + name), "unsent");
    journal(batch,
            JsonOf({{"event", "kept"}, {"path", "/" + name}, {"file", name}, {"drive", "Work"}})
                .ToText());
  }
  void show() {
    host_.emplace(RecoveredUploadsHost::Needs{
        root(), l10n_, dialogs_, desktop_, active_, recheck_, signed_in_,
        [this](const QHash<QString, QString>& copies) { listed_ = copies; }});
  }
  std::vector<std::string> awaitDialog() {
    if (!RunUntil([&] { return dialogs_.topAlert(); })) return {};
    std::vector<std::string> paragraphs;
    for (const AlertText& text : dialogs_.topAlert()->alert().texts)
      paragraphs.push_back(text.text.toStdString());
    return paragraphs;
  }
  bool awaitSeen(const std::string& batch) {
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
  QHash<QString, QString> listed_;
  std::optional<RecoveredUploadsHost> host_;
};

TEST_F(Recovered, ABatchIsToldOnceAndNotesAboutTheServerAloneAreNot) {
  journal("1", R"({"event":"server","server":"left"})");
  EXPECT_FALSE(scanRecoveredUploads(root()));
  journal("2", "cut of");
  keep("2", "a");
  show();
  EXPECT_THAT(awaitDialog(),
              ElementsAre(HasSubstr("before 1 file"), HasSubstr("For 1, a cut-off")));
  EXPECT_EQ(listed_, (QHash<QString, QString>{{"Work/a", root() + "/Work/2/a"}}));
  dialogs_.top()->close("recoveredUploads.open");
  EXPECT_TRUE(RunUntil([&] { return desktop_.opened == QStringList(root()); }));
  EXPECT_TRUE(RunUntil([&] { return !scanRecoveredUploads(root()); }));
}

TEST_F(Recovered, EveryCopyThatIsStillThereIsListedAlsoWhenItWasToldOf) {
  for (const std::string batch : {"1", "2", "3"}) {
    keep(batch, "docs/a");
    WriteFile(root_ / ("Work/" + batch + "/.seen"), "");
  }
  std::filesystem::remove(root_ / "Work/3/docs/a");  // Copied back.
  show();
  EXPECT_TRUE(RunUntil([&] { return !listed_.isEmpty(); }));
  EXPECT_EQ(listed_, (QHash<QString, QString>{{"Work/docs/a", root() + "/Work/2/docs/a"},
                                              {"Work/1/docs/a", root() + "/Work/1/docs/a"}}));
  EXPECT_FALSE(dialogs_.topAlert());
}

TEST_F(Recovered, TheFolderIsNamedWhereNoProgramOpensIt) {
  keep("1", "a");
  desktop_.opens = false;
  show();
  ASSERT_THAT(awaitDialog(), ElementsAre(HasSubstr("before 1 file")));
  dialogs_.top()->close("recoveredUploads.open");
  EXPECT_THAT(awaitDialog(), ElementsAre("No program could open this:", root_.path()));
}

TEST_F(Recovered, WhatIsKeptWhileTheDialogIsOpenOrLaterIsToldToo) {
  keep("1", "a");
  show();
  ASSERT_THAT(awaitDialog(), ElementsAre(HasSubstr("before 1 file")));
  keep("1", "b");
  EXPECT_TRUE(RunUntil(
      [&] { return dialogs_.topAlert()->alert().texts.at(0).text.contains("before 2 file"); }));
  EXPECT_EQ(dialogs_.state().size(), 1);
  keep("1", "c");
  dialogs_.top()->dismiss();
  ASSERT_THAT(awaitDialog(), ElementsAre(HasSubstr("before 3 file")));
  dialogs_.top()->dismiss();
  ASSERT_TRUE(awaitSeen("1"));

  journal("2", R"({"event":"not_kept","path":"/c"})");
  EXPECT_THAT(awaitDialog(), ElementsAre(HasSubstr("1 could not be kept")));
}

TEST_F(Recovered, ABatchThatCannotBeMarkedIsToldOnceAllTheSame) {
  keep("1", "a");
  std::filesystem::create_symlink("no folder/file", root_ / "Work/1/.seen");
  show();
  ASSERT_THAT(awaitDialog(), ElementsAre(HasSubstr("before 1 file")));
  dialogs_.top()->dismiss();
  EXPECT_FALSE(RunUntil([&] { return dialogs_.topAlert(); }, 300ms));
}

TEST_F(Recovered, AFileWhoseCopyEndsAfterItsBatchWasToldIsToldToo) {
  show();
  settle();
  keep("1", "a");
  ASSERT_THAT(awaitDialog(), ElementsAre(HasSubstr("before 1 file")));
  dialogs_.top()->dismiss();
  ASSERT_TRUE(awaitSeen("1"));
  EXPECT_FALSE(RunUntil([&] { return dialogs_.topAlert(); }, 300ms));
  journal("1", R"({"event":"kept","path":"/long copy","file":"long copy","drive":"Work"})");
  std::filesystem::remove(root_ / "Work/1/.seen");
  EXPECT_THAT(awaitDialog(), ElementsAre(HasSubstr("before 2 file")));
}

TEST_F(Recovered, TheNewestCopyThatIsStillThereIsFound) {
  for (const char* batch : {"1", "2", "3"}) keep(batch, "docs/a");
  journal("4", R"({"event":"kept","path":"/docs/a","file":"kept.jsonl","drive":"Other"})");
  std::filesystem::remove(root_ / "Work/3/docs/a");
  keep("1", "b");
  keep("1", "saved again");
  journal("2", R"({"event":"not_kept","path":"/saved again"})");
  const QHash<QString, QString> copies =
      findRecoveredUploads(root(), {"Work/docs/a", "Work/b", "Work/saved again", "Work/docs/b",
                                    "Work", "/docs/a", "Other/docs/a"});
  EXPECT_EQ(copies, (QHash<QString, QString>{{"Work/docs/a", root() + "/Work/2/docs/a"},
                                             {"Work/b", root() + "/Work/1/b"}}));
}

}  // namespace
}  // namespace test
