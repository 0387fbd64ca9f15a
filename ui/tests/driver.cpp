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

void collect(QQuickItem* item, std::vector<QQuickItem*>& items) {
  if (!item->isVisible()) return;
  items.push_back(item);
  for (QQuickItem* child : item->childItems()) collect(child, items);
}

std::vector<QQuickItem*> visibleItems(QQuickItem* root) {
  std::vector<QQuickItem*> items;
  collect(root, items);
  return items;
}

// A pop-up is no item; the item that draws it stands for it.
QString keyOf(const QQuickItem* item) {
  return item->inherits("QQuickPopupItem") ? item->parent()->objectName() : item->objectName();
}

// Icons are texts too, but not of this kind.
bool isLabel(const QQuickItem* item) {
  return item->property("textStyle").isValid() && item->inherits("QQuickText");
}

QString textOf(QQuickItem* item) {
  if (const QVariant text = item->property("text"); text.isValid()) return text.toString();
  QStringList lines;
  for (const QQuickItem* inner : visibleItems(item)) {
    if (isLabel(inner)) lines << inner->property("text").toString();
  }
  lines.removeAll(QString());
  return lines.join('\n');
}

void scrollIntoSight(QQuickItem* item) {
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
  waitUntil("an active window", [&] { return window.isExposed() && window.isActive(); });
  flush();
}

QQuickItem* Driver::find(const QString& key) const {
  const auto items = visibleItems(window_.contentItem());
  const auto found =
      std::find_if(items.rbegin(), items.rend(), [&](auto* item) { return keyOf(item) == key; });
  return found == items.rend() ? nullptr : *found;
}

bool Driver::has(const QString& key) const {
  flush();
  return find(key) != nullptr;
}

void Driver::waitUntil(const QString& what, const std::function<bool()>& condition) const {
  // What has failed already, as by a QML error, is unlikely to come.
  if (RunUntil(condition, std::chrono::seconds(testing::Test::HasFailure() ? 2 : 30))) return;
  throw std::runtime_error(("Waited in vain for " + what + ". The window has: " + keys().join(' ') +
                            "\nand reads:\n" + textOf(window_.contentItem()))
                               .toStdString());
}

QQuickItem& Driver::wait(const QString& key) const {
  QQuickItem* item = nullptr;
  waitUntil(key, [&] { return (item = find(key)) != nullptr; });
  return *item;
}

void Driver::waitGone(const QString& key) const {
  waitUntil("the end of " + key, [&] { return !find(key); });
}

void Driver::waitText(const QString& key, const QString& text) const {
  waitUntil(key + " to read \"" + text + '"', [&] {
    QQuickItem* item = find(key);
    return item && textOf(item) == text;
  });
}

QString Driver::text(const QString& key) const { return textOf(&wait(key)); }

QVariant Driver::property(const QString& key, const char* name) const {
  return wait(key).property(name);
}

bool Driver::enabled(const QString& key) const { return wait(key).isEnabled(); }

QStringList Driver::keys(const QString& prefix) const {
  flush();
  auto items = visibleItems(window_.contentItem());
  std::ranges::stable_sort(items, {}, [](const QQuickItem* item) {
    const QPointF place = item->mapToScene({});
    return std::pair(place.y(), place.x());
  });
  QStringList keys;
  for (const QQuickItem* item : items) {
    if (!keyOf(item).isEmpty() && keyOf(item).startsWith(prefix)) keys << keyOf(item);
  }
  return keys;
}

QString Driver::focusedKey() const {
  const QQuickItem* item = window_.activeFocusItem();
  while (item && keyOf(item).isEmpty()) item = item->parentItem();
  return item ? keyOf(item) : QString();
}

QStringList Driver::cutTexts() const {
  flush();
  QStringList texts;
  for (const QQuickItem* item : visibleItems(window_.contentItem())) {
    if (!isLabel(item)) continue;
    const QRectF place = item->mapRectToScene(item->boundingRect());
    if (item->property("truncated").toBool() || place.left() < -1 ||
        place.right() > window_.width() + 1) {
      texts << item->property("text").toString();
    }
  }
  return texts;
}

QPoint Driver::aim(const QString& key) {
  // A menu places the entries that are out of sight bit by bit; until then they lie at its top.
  waitUntil(key + " to be in its place", [&] {
    const QQuickItem* item = find(key);
    return item &&
           !(item->inherits("QQuickMenuItem") && item->parentItem()->inherits("QQuickFlickable"));
  });
  flush();
  scrollIntoSight(&wait(key));
  flush();
  const QQuickItem& item = wait(key);
  return item.mapToScene({item.width() / 2, item.height() / 2}).toPoint();
}

void Driver::click(const QString& key, Qt::KeyboardModifiers modifiers) {
  waitUntil(key + " to be there and enabled", [&] { return find(key) && find(key)->isEnabled(); });
  QTest::mouseClick(&window_, Qt::LeftButton, modifiers, aim(key));
  settle();
}

void Driver::rightClick(const QString& key) {
  QTest::mouseClick(&window_, Qt::RightButton, Qt::NoModifier, aim(key));
  settle();
}

void Driver::doubleClick(const QString& key) {
  QTest::mouseDClick(&window_, Qt::LeftButton, Qt::NoModifier, aim(key));
  settle();
}

void Driver::clickAt(int x, int y) {
  flush();
  QTest::mouseClick(&window_, Qt::LeftButton, Qt::NoModifier, {x, y});
  settle();
}

void Driver::hover(const QString& key) { QTest::mouseMove(&window_, aim(key)); }

QString Driver::tooltip(const QString& key) {
  hover(key);
  return text("tooltip");
}

void Driver::wheel(const QString& key, int steps_down) {
  const QPoint place = aim(key);
  QWheelEvent turn(place, window_.mapToGlobal(place), {}, {0, -120 * steps_down}, Qt::NoButton,
                   Qt::NoModifier, Qt::NoScrollPhase, false);
  QCoreApplication::sendEvent(&window_, &turn);
  flush();
}

void Driver::scrollTo(const QString& list, const QString& key) {
  QQuickItem& view = wait(list);
  view.setProperty("contentY", view.property("originY"));
  while (!has(key) && !view.property("atYEnd").toBool()) {
    view.setProperty("contentY", view.property("contentY").toDouble() + view.height() / 2);
  }
  QMetaObject::invokeMethod(&view, "returnToBounds");
  aim(key);
}

void Driver::choose(const QString& dropdown, const QString& label) {
  click(dropdown);
  const QQuickItem* entry = nullptr;
  waitUntil("the entry \"" + label + "\" of " + dropdown, [&] {
    for (QQuickItem* item : visibleItems(window_.contentItem())) {
      if (item->inherits("QQuickMenuItem") && textOf(item) == label) entry = item;
    }
    return entry != nullptr;
  });
  click(keyOf(entry));
}

void Driver::type(const QString& key, const QString& text) {
  waitUntil(key + " to be there and enabled", [&] { return find(key) && find(key)->isEnabled(); });
  wait(key).forceActiveFocus();
  press(Qt::Key_A, Qt::ControlModifier);
  if (text.isEmpty()) press(Qt::Key_Backspace);
  typeText(text);
}

void Driver::typeText(const QString& text) {
  for (const uint character : text.toUcs4()) {
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
      QKeyEvent event(type, static_cast<int>(QChar::toUpper(character)), Qt::NoModifier,
                      QString::fromUcs4(&character, 1));
      QCoreApplication::sendEvent(&window_, &event);
    }
  }
  settle();
}

void Driver::press(Qt::Key key, Qt::KeyboardModifiers modifiers) {
  QTest::keyClick(&window_, key, modifiers);
  settle();
}

void Driver::resize(int width, int height) {
  window_.resize(width, height);
  flush();
}

void Driver::flush() const {
  settle();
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

void Driver::picture(const QString& page, const QString& state) const {
  const auto* theme = qmlContext(&window_)->contextProperty("theme").value<ui::Theme*>();
  waitUntil("the theme to come to rest", [&] { return !theme->changing(); });
  flush();
  if (!window_.screen()->grabWindow(window_.winId()).save(PicturePath(page, state))) {
    throw std::runtime_error("No picture of " + state.toStdString());
  }
}

}  // namespace test
