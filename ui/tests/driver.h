// Works a real window as a user does, by control key (the `objectName`). Only what is visible
// counts. A step waits for its control; when that doesn't come it throws, which ends the test with
// a message that lists the keys there are.
#pragma once

#include <QStringList>
#include <QVariant>
#include <functional>

#include "ui/state/tests/loop.h"

class QQuickItem;
class QQuickWindow;

namespace test {

class Driver {
 public:
  // Shows the window and gives it the focus.
  explicit Driver(QQuickWindow& window);

  QQuickWindow& window() const { return window_; }

  // These two don't wait. Of several with one key, the topmost.
  QQuickItem* find(const QString& key) const;
  bool has(const QString& key) const;

  QQuickItem& wait(const QString& key) const;
  void waitGone(const QString& key) const;
  void waitText(const QString& key, const QString& text) const;
  void waitUntil(const QString& what, const std::function<bool()>& condition) const;

  // Its `text`; for an item without one, the texts in it, a line each.
  QString text(const QString& key) const;
  QVariant property(const QString& key, const char* name) const;
  bool enabled(const QString& key) const;
  // The keys that begin so, from top to bottom and left to right.
  QStringList keys(const QString& prefix = QString()) const;
  QString focusedKey() const;  // Of the nearest item with one around the focus.
  // Texts that end in an ellipsis or stick out of the window's sides.
  QStringList cutTexts() const;

  // They scroll the control into sight; click() waits until it is enabled.
  void click(const QString& key, Qt::KeyboardModifiers modifiers = Qt::NoModifier);
  void rightClick(const QString& key);
  void doubleClick(const QString& key);
  void clickAt(int x, int y);
  void hover(const QString& key);
  QString tooltip(const QString& key);  // Rests the pointer on it.
  void wheel(const QString& key, int steps_down);
  // Pages through a list until the row with `key` has been made.
  void scrollTo(const QString& list, const QString& key);
  void choose(const QString& dropdown, const QString& label);

  void type(const QString& key, const QString& text);  // In place of what the field holds.
  void typeText(const QString& text);                  // Where the focus is.
  void press(Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::NoModifier);

  void resize(int width, int height);
  // Waits until all is laid out and drawn.
  void flush() const;
  // Writes build/pictures/<page>/<state>.png.
  void picture(const QString& page, const QString& state) const;

 private:
  QPoint aim(const QString& key);

  QQuickWindow& window_;
};

}  // namespace test
