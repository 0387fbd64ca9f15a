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
  QQuickItem* Find(const QString& key) const;
  bool Has(const QString& key) const;

  QQuickItem& Wait(const QString& key) const;
  void WaitGone(const QString& key) const;
  void WaitText(const QString& key, const QString& text) const;
  void WaitUntil(const QString& what, const std::function<bool()>& condition) const;

  // Its `text`; for an item without one, the texts in it, a line each.
  QString Text(const QString& key) const;
  QVariant Property(const QString& key, const char* name) const;
  bool Enabled(const QString& key) const;
  // The keys that begin so, from top to bottom and left to right.
  QStringList Keys(const QString& prefix = QString()) const;
  QString FocusedKey() const;  // Of the nearest item with one around the focus.
  // Texts that end in an ellipsis or stick out of the window's sides.
  QStringList CutTexts() const;

  // They scroll the control into sight; Click waits until it is enabled.
  void Click(const QString& key, Qt::KeyboardModifiers modifiers = Qt::NoModifier);
  void RightClick(const QString& key);
  void DoubleClick(const QString& key);
  void ClickAt(int x, int y);
  void Hover(const QString& key);
  QString Tooltip(const QString& key);  // Rests the pointer on it.
  void Wheel(const QString& key, int steps_down);
  // Pages through a list until the row with `key` has been made.
  void ScrollTo(const QString& list, const QString& key);
  void Choose(const QString& dropdown, const QString& label);

  void Type(const QString& key, const QString& text);  // In place of what the field holds.
  void TypeText(const QString& text);                  // Where the focus is.
  void Press(Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::NoModifier);

  void Resize(int width, int height);
  // Waits until all is laid out and drawn.
  void Flush() const;
  // Writes build/pictures/<page>/<state>.png.
  void Picture(const QString& page, const QString& state) const;

 private:
  QPoint Aim(const QString& key);

  QQuickWindow& window_;
};

}  // namespace test
