// What the host of the widget libraries would do, and what its user would: for their tests.
#pragma once

#include <gmock/gmock.h>

#include <QUrl>
#include <QWidget>
#include <functional>
#include <stdexcept>

#include "tests/support/qt_support.h"
#include "tests/support/support.h"

namespace test {

// Names the application, loads the style sheet and empties the settings.
class HostTest : public testing::Test {
 protected:
  HostTest();
};

// Throws when there is none, which ends the test.
template <class T = QWidget>
T* Find(const QObject* root, const QString& name = {}) {
  T* found = root->findChild<T*>(name);
  if (!found) throw std::runtime_error("no control \"" + name.toStdString() + "\"");
  return found;
}

void Click(QWidget* control);
void ClickButton(QWidget* root, const QString& caption);  // Capitals and "&" don't count.
void Type(QWidget* field, const QString& text);           // In place of what it holds.
void ShowAndActivate(QWidget* window);

// Has `answer` called, once, with the next modal window or pop-up that opens. It must close it.
void AnswerNextModal(std::function<void(QWidget*)> answer);

// Stands for the default browser while it lives.
class Browser : public QObject {
  Q_OBJECT

 public:
  explicit Browser(std::function<void(const QUrl&)> on_open = {});
  ~Browser() override;

  QList<QUrl> opened;

 private slots:
  void Open(const QUrl& address);

 private:
  const std::function<void(const QUrl&)> on_open_;
};

// Writes <build>/pictures/<page>/<state>.png, or <state>-dark.png on a dark desktop.
void Photograph(QWidget* widget, const QString& page, const QString& state);

// Runs the tests of this program that match `filter` once more, on a dark desktop.
void RepeatInTheDark(const std::string& filter);

}  // namespace test
