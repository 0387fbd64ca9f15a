#include "ui/tests/driver.h"

#include <QtTest/qtestkeyboard.h>
#include <QtTest/qtestmouse.h>
#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QQmlContext>
#include <QQmlEngine>
#include <QQuickItem>
#include <QQuickWindow>
#include <QScreen>
#include <algorithm>

#include "ui/theme/theme.h"

namespace test {
namespace {

// Off the screen Qt takes another font than on a desktop, where texts have other widths.
class DesktopFont : public testing::Environment {
  void SetUp() override { QGuiApplication::setFont(QFont("Sans Serif", 9)); }
};

[[maybe_unused]] const auto* const kFont = testing::AddGlobalTestEnvironment(new DesktopFont);

void Collect(QQuickItem* item, std::vector<QQuickItem*>& items) {
  if (!item->isVisible()) return;
  items.push_back(item);
  for (QQuickItem* child : item->childItems()) Collect(child, items);
}

std::vector<QQuickItem*> VisibleItems(QQuickItem* root) {
  std::vector<QQuickItem*> items;
  Collect(root, items);
  return items;
}

// A pop-up is no item; the item that draws it stands for it.
QString KeyOf(const QQuickItem* item) {
  return item->inherits("QQuickPopupItem") ? item->parent()->objectName() : item->objectName();
}

// Icons are texts too, but not of this kind.
bool IsLabel(const QQuickItem* item) {
  return item->property("textStyle").isValid() && item->inherits("QQuickText");
}

QString TextOf(QQuickItem* item) {
  if (const QVariant text = item->property("text"); text.isValid()) return text.toString();
  QStringList lines;
  for (const QQuickItem* inner : VisibleItems(item)) {
    if (IsLabel(inner)) lines << inner->property("text").toString();
  }
  lines.removeAll(QString());
  return lines.join('\n');
}

void ScrollIntoSight(QQuickItem* item) {
  for (QQuickItem* view = item->parentItem(); view; view = view->parentItem()) {
    if (!view->inherits("QQuickFlickable")) continue;
    const QRectF place = item->mapRectToItem(view, item->boundingRect());
    if (place.center().y() > 0 && place.center().y() < view->height()) continue;
    const double beyond = place.top() < 0 ? place.top() : place.bottom() - view->height();
    view->setProperty("contentY", view->property("contentY").toDouble() + beyond);
  }
}

}  // namespace

Driver::Driver(QQuickWindow& window) : window_(window) {
  window.show();
  window.requestActivate();
  WaitUntil("an active window", [&] { return window.isExposed() && window.isActive(); });
  Flush();
}

QQuickItem* Driver::Find(const QString& key) const {
  const auto items = VisibleItems(window_.contentItem());
  const auto found =
      std::find_if(items.rbegin(), items.rend(), [&](auto* item) { return KeyOf(item) == key; });
  return found == items.rend() ? nullptr : *found;
}

bool Driver::Has(const QString& key) const {
  Flush();
  return Find(key) != nullptr;
}

void Driver::WaitUntil(const QString& what, const std::function<bool()>& condition) const {
  // What has failed already, as by a QML error, is unlikely to come.
  if (RunUntil(condition, std::chrono::seconds(testing::Test::HasFailure() ? 2 : 30))) return;
  throw std::runtime_error(("Waited in vain for " + what + ". The window has: " + Keys().join(' ') +
                            "\nand reads:\n" + TextOf(window_.contentItem()))
                               .toStdString());
}

QQuickItem& Driver::Wait(const QString& key) const {
  QQuickItem* item = nullptr;
  WaitUntil(key, [&] { return (item = Find(key)) != nullptr; });
  return *item;
}

void Driver::WaitGone(const QString& key) const {
  WaitUntil("the end of " + key, [&] { return !Find(key); });
}

void Driver::WaitText(const QString& key, const QString& text) const {
  WaitUntil(key + " to read \"" + text + '"', [&] {
    QQuickItem* item = Find(key);
    return item && TextOf(item) == text;
  });
}

QString Driver::Text(const QString& key) const { return TextOf(&Wait(key)); }

QVariant Driver::Property(const QString& key, const char* name) const {
  return Wait(key).property(name);
}

bool Driver::Enabled(const QString& key) const { return Wait(key).isEnabled(); }

QStringList Driver::Keys(const QString& prefix) const {
  Flush();
  auto items = VisibleItems(window_.contentItem());
  std::ranges::stable_sort(items, {}, [](const QQuickItem* item) {
    const QPointF place = item->mapToScene({});
    return std::pair(place.y(), place.x());
  });
  QStringList keys;
  for (const QQuickItem* item : items) {
    if (!KeyOf(item).isEmpty() && KeyOf(item).startsWith(prefix)) keys << KeyOf(item);
  }
  return keys;
}

QString Driver::FocusedKey() const {
  const QQuickItem* item = window_.activeFocusItem();
  while (item && KeyOf(item).isEmpty()) item = item->parentItem();
  return item ? KeyOf(item) : QString();
}

QStringList Driver::CutTexts() const {
  Flush();
  QStringList texts;
  for (const QQuickItem* item : VisibleItems(window_.contentItem())) {
    if (!IsLabel(item)) continue;
    const QRectF place = item->mapRectToScene(item->boundingRect());
    if (item->property("truncated").toBool() || place.left() < -1 ||
        place.right() > window_.width() + 1) {
      texts << item->property("text").toString();
    }
  }
  return texts;
}

QPoint Driver::Aim(const QString& key) {
  // A menu places the entries that are out of sight bit by bit; until then they lie at its top.
  WaitUntil(key + " to be in its place", [&] {
    const QQuickItem* item = Find(key);
    return item &&
           !(item->inherits("QQuickMenuItem") && item->parentItem()->inherits("QQuickFlickable"));
  });
  Flush();
  ScrollIntoSight(&Wait(key));
  Flush();
  const QQuickItem& item = Wait(key);
  return item.mapToScene({item.width() / 2, item.height() / 2}).toPoint();
}

void Driver::Click(const QString& key, Qt::KeyboardModifiers modifiers) {
  WaitUntil(key + " to be there and enabled", [&] { return Find(key) && Find(key)->isEnabled(); });
  QTest::mouseClick(&window_, Qt::LeftButton, modifiers, Aim(key));
  Settle();
}

void Driver::RightClick(const QString& key) {
  QTest::mouseClick(&window_, Qt::RightButton, Qt::NoModifier, Aim(key));
  Settle();
}

void Driver::DoubleClick(const QString& key) {
  QTest::mouseDClick(&window_, Qt::LeftButton, Qt::NoModifier, Aim(key));
  Settle();
}

void Driver::ClickAt(int x, int y) {
  Flush();
  QTest::mouseClick(&window_, Qt::LeftButton, Qt::NoModifier, {x, y});
  Settle();
}

void Driver::Hover(const QString& key) { QTest::mouseMove(&window_, Aim(key)); }

QString Driver::Tooltip(const QString& key) {
  Hover(key);
  return Text("tooltip");
}

void Driver::Wheel(const QString& key, int steps_down) {
  const QPoint place = Aim(key);
  QWheelEvent turn(place, window_.mapToGlobal(place), {}, {0, -120 * steps_down}, Qt::NoButton,
                   Qt::NoModifier, Qt::NoScrollPhase, false);
  QCoreApplication::sendEvent(&window_, &turn);
  Flush();
}

void Driver::ScrollTo(const QString& list, const QString& key) {
  QQuickItem& view = Wait(list);
  view.setProperty("contentY", view.property("originY"));
  while (!Has(key) && !view.property("atYEnd").toBool()) {
    view.setProperty("contentY", view.property("contentY").toDouble() + view.height() / 2);
  }
  QMetaObject::invokeMethod(&view, "returnToBounds");
  Aim(key);
}

void Driver::Choose(const QString& dropdown, const QString& label) {
  Click(dropdown);
  const QQuickItem* entry = nullptr;
  WaitUntil("the entry \"" + label + "\" of " + dropdown, [&] {
    for (QQuickItem* item : VisibleItems(window_.contentItem())) {
      if (item->inherits("QQuickMenuItem") && TextOf(item) == label) entry = item;
    }
    return entry != nullptr;
  });
  Click(KeyOf(entry));
}

void Driver::Type(const QString& key, const QString& text) {
  WaitUntil(key + " to be there and enabled", [&] { return Find(key) && Find(key)->isEnabled(); });
  Wait(key).forceActiveFocus();
  Press(Qt::Key_A, Qt::ControlModifier);
  if (text.isEmpty()) Press(Qt::Key_Backspace);
  TypeText(text);
}

void Driver::TypeText(const QString& text) {
  for (const uint character : text.toUcs4()) {
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
      QKeyEvent event(type, static_cast<int>(QChar::toUpper(character)), Qt::NoModifier,
                      QString::fromUcs4(&character, 1));
      QCoreApplication::sendEvent(&window_, &event);
    }
  }
  Settle();
}

void Driver::Press(Qt::Key key, Qt::KeyboardModifiers modifiers) {
  QTest::keyClick(&window_, key, modifiers);
  Settle();
}

void Driver::Resize(int width, int height) {
  window_.resize(width, height);
  Flush();
}

void Driver::Flush() const {
  Settle();
  if (!window_.isExposed()) return;
  // What one frame lays out may make work for the next.
  for (int frame = 0; frame < 2; ++frame) {
    bool drawn = false;
    const QObject listener;
    QObject::connect(&window_, &QQuickWindow::frameSwapped, &listener, [&] { drawn = true; });
    window_.update();
    if (!RunUntil([&] { return drawn || !window_.isExposed(); })) {
      throw std::runtime_error("The window draws nothing.");
    }
  }
}

void Driver::Picture(const QString& page, const QString& state) const {
  const auto* theme = qmlContext(&window_)->contextProperty("theme").value<ui::Theme*>();
  WaitUntil("the theme to come to rest", [&] { return !theme->changing(); });
  Flush();
  if (!window_.screen()->grabWindow(window_.winId()).save(PicturePath(page, state))) {
    throw std::runtime_error("No picture of " + state.toStdString());
  }
}

}  // namespace test
