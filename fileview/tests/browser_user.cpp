#include "fileview/tests/browser_user.h"

#include <QApplication>
#include <QDialog>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QTest>
#include <QTextDocument>
#include <QTextDocumentFragment>
#include <QTreeWidget>

#include "common/json_of.h"

namespace test {
namespace {

using namespace std::chrono_literals;

QModelIndex ChildNamed(const QAbstractItemModel* model, const QModelIndex& parent,
                       const QString& name) {
  for (int row = 0; row < model->rowCount(parent); ++row) {
    if (model->index(row, 0, parent).data() == name) return model->index(row, 0, parent);
  }
  return {};
}

// A name that has a "/" of its own is written with "|" in its place.
QStringList NamesOf(const QString& path) {
  return path.split('/', Qt::SkipEmptyParts).replaceInStrings("|", "/");
}

}  // namespace

JsonObject BrowserRecord(const DriveSpec& storage) {
  JsonObject mount = JsonOf({{"name", "Work"}});
  if (!storage.root_path.empty()) mount.Insert("remote_path", storage.root_path);
  const JsonObject info = JsonOf({{"type", storage.type},
                                  {"user_info", "ann@example.org"},
                                  {"mount_info", mount},
                                  {"connect_info", JsonObject(storage.sign_in)},
                                  {"option_info", JsonObject(storage.options)}});
  return JsonOf({{"id", "a1_local"}, {"data", JsonOf({{"info", info}})}});
}

BrowserUser::BrowserUser(const JsonObject& record, std::deque<Answer> first)
    : answers(std::move(first)), record_(record.Copy()) {
  connect(&watch_, &QTimer::timeout, this, &BrowserUser::AnswerWhatIsOpen);
  watch_.start(2);
  const QWidgetList former = QApplication::topLevelWidgets();
  browser_ =
      std::make_unique<FileBrowser>(&core_, record_, this, FileBrowserTimes{10ms, 10ms, 1ms, 20ms});
  for (QWidget* top : QApplication::topLevelWidgets()) {
    if (former.contains(top)) continue;
    if (top->objectName() == "FileBrowser") window_ = top;
    if (top->objectName() == "Dialog") transfers_ = top;
  }
  boxes = Settle().split('\n', Qt::SkipEmptyParts);
}

void BrowserUser::AnswerWhatIsOpen() {
  QWidget* open = QApplication::activePopupWidget();
  if (!open) open = QApplication::activeModalWidget();
  if (!open) return;
  const bool mine = !window_ || open->parentWidget() == window_ || !answers.empty();
  if (!mine) return;
  ++answered_;
  if (auto* message = open->findChild<QLabel*>("message")) {
    const QString text = message->text();
    boxes << open->windowTitle() + ": " +
                 (Qt::mightBeRichText(text) ? QTextDocumentFragment::fromHtml(text).toPlainText()
                                            : text);
    if (open->findChildren<QPushButton*>().size() == 1) return ClickButton(open, "OK");
  }
  try {
    if (answers.empty()) throw std::runtime_error("unexpected " + open->objectName().toStdString());
    const Answer answer = std::move(answers.front());
    answers.pop_front();
    answer(open);
  } catch (const std::exception& error) {
    ADD_FAILURE() << error.what();
    open->close();
  }
}

QModelIndex BrowserUser::IndexOf(const QString& path) const {
  QModelIndex index;
  for (const QString& name : NamesOf(path)) {
    index = ChildNamed(tree()->model(), index, name);
    if (!index.isValid()) throw std::runtime_error("no row " + path.toStdString());
  }
  return index;
}

QString BrowserUser::Rows(const QString& folder) const {
  const QModelIndex parent = IndexOf(folder);
  QStringList names;
  for (int row = 0; row < tree()->model()->rowCount(parent); ++row)
    names << tree()->model()->index(row, 0, parent).data().toString();
  return names.join(' ');
}

void BrowserUser::Expand(const QString& folder) {
  QString path;
  for (const QString& name : folder.split('/', Qt::SkipEmptyParts)) {
    tree()->expand(IndexOf(path += "/" + name));
    EXPECT_EQ(Settle(), "");
  }
}

void BrowserUser::OpenMenu(const QString& path, Answer answer) {
  answers.push_front(std::move(answer));
  tree()->scrollTo(IndexOf(path));
  emit tree()->customContextMenuRequested(tree()->visualRect(IndexOf(path)).center());
}

void BrowserUser::Start(const QString& path, const QString& entry, std::deque<Answer> following) {
  answers = std::move(following);
  OpenMenu(path, Entry(entry));
}

QString BrowserUser::Do(const QString& path, const QString& entry, std::deque<Answer> following) {
  Start(path, entry, std::move(following));
  const QString said = Settle();
  EXPECT_TRUE(answers.empty()) << qPrintable(entry);
  return said;
}

void BrowserUser::CloseWhileSilent(FaultProxy& server, const QString& path, const QString& entry) {
  server.Script({"*hang"});
  const size_t before = server.Requests().size();
  Start(path, entry);
  ASSERT_TRUE(RunUntil([&] { return server.Requests().size() > before; }));
  const auto start = std::chrono::steady_clock::now();
  window()->close();
  EXPECT_TRUE(IsClosed());
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

QString BrowserUser::Settle() {
  const auto idle = [this] {
    QApplication::sendPostedEvents();
    return IsClosed() || (!Find(Find(window_, "menubar"), "spinner")->isVisible() &&
                          !transfers_->findChild<QWidget*>("Form1"));
  };
  // Twice, since the handler of the last event may have posted a message. And what follows an
  // answer has yet to begin.
  EXPECT_TRUE(RunUntil([&] {
    const int answered = answered_;
    return idle() && idle() && answered_ == answered;
  }));
  return std::exchange(boxes, {}).join('\n');
}

BrowserUser::Answer BrowserUser::Name(const QString& name) {
  return [name](QWidget* dialog) {
    Type(Find(dialog, "lineEdit"), name);
    ClickButton(dialog, "OK");
  };
}

BrowserUser::Answer BrowserUser::Press(const QString& button) {
  return [button](QWidget* dialog) { ClickButton(dialog, button); };
}

BrowserUser::Answer BrowserUser::Files(const std::string& path) {
  return [path](QWidget* chooser) {
    Find(chooser, "fileNameEdit")->setProperty("text", QString::fromStdString(path));
    static_cast<QDialog*>(chooser)->accept();
  };
}

BrowserUser::Answer BrowserUser::Folder(const QString& path) {
  return [path](QWidget* picker) {
    auto* folders = Find<QTreeWidget>(picker);
    ASSERT_TRUE(RunUntil([&] { return folders->topLevelItemCount() > 0; }));
    QModelIndex index = folders->model()->index(0, 0);
    for (const QString& name : NamesOf(path)) {
      folders->expand(index);
      EXPECT_TRUE(RunUntil([&] { return ChildNamed(folders->model(), index, name).isValid(); }));
      index = ChildNamed(folders->model(), index, name);
    }
    folders->setCurrentIndex(index);
    ClickButton(picker, "OK");
  };
}

BrowserUser::Answer BrowserUser::Entry(const QString& text) {
  return [text](QWidget* menu) {
    for (QAction* action : menu->actions()) {
      if (action->text() != text || !action->isEnabled()) continue;
      qobject_cast<QMenu*>(menu)->setActiveAction(action);
      return QTest::keyClick(menu, Qt::Key_Return);
    }
    throw std::runtime_error("no entry " + text.toStdString());
  };
}

}  // namespace test
