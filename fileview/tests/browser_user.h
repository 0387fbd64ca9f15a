// A host with one file browser, and a user who works its windows.
#pragma once

#include <QPointer>
#include <QTimer>
#include <QTreeView>
#include <deque>

#include "agent/tscore/tscore.h"
#include "connectors/tests/test_host.h"
#include "fileview/browser/file_browser.h"
#include "tests/servers/fault_proxy.h"
#include "widgets/tests/host.h"

namespace test {

// A drive's record for that storage; a local one, without locks.
JsonObject BrowserRecord(const DriveSpec& storage);

// Items are named by their paths in the tree, such as "a/b"; the top is "".
class BrowserUser : public QWidget {
  Q_OBJECT

 public:
  using Answer = std::function<void(QWidget*)>;

  // Returns once the browser has nothing more to do. `answers` are for the prompts of its start.
  explicit BrowserUser(const JsonObject& record, std::deque<Answer> answers = {});

  QWidget* window() const { return window_; }
  QTreeView* tree() const { return Find<QTreeView>(window_); }
  QWidget* transfers() const { return transfers_; }
  bool IsClosed() const { return !browser_; }
  FileBrowser& browser() { return *browser_; }
  const JsonObject& record() const { return record_; }  // The host's.

  QModelIndex IndexOf(const QString& path) const;  // Throws when there is no such row.
  QString Rows(const QString& folder) const;       // Their names, joined by blanks.
  void Expand(const QString& folder);              // And the folders above it.

  // Picks the entry from the item's menu, and answers the dialogs that follow.
  void Start(const QString& path, const QString& entry, std::deque<Answer> answers = {});
  // The same, and then Settle.
  QString Do(const QString& path, const QString& entry, std::deque<Answer> answers = {});
  // Closes the window, which must go at once, while the entry's first request has no answer.
  void CloseWhileSilent(FaultProxy& server, const QString& path, const QString& entry);
  void OpenMenu(const QString& path, Answer answer);
  // Waits until nothing runs, and gives the message boxes since the last call, as "title: text".
  QString Settle();

  static Answer Name(const QString& name);
  static Answer Press(const QString& button);
  static Answer Files(const std::string& path);  // For a chooser of files or of a folder.
  static Answer Folder(const QString& path);     // For the folder picker.
  static Answer Entry(const QString& text);      // For a menu.

  std::deque<Answer> answers;  // A message box that has only "OK" takes none.
  QStringList boxes;
  QStringList settings;  // What OnItemSettingsChanged got.

 public slots:
  void OnCloseFileBrowser() { browser_.reset(); }
  void OnItemSettingsChanged(QString text) { settings << text; }

 private:
  void AnswerWhatIsOpen();

  TSCore core_;
  JsonObject record_;
  QTimer watch_;
  int answered_ = 0;  // Dialogs and menus so far.
  std::unique_ptr<FileBrowser> browser_;
  QPointer<QWidget> window_, transfers_;
};

}  // namespace test
