#include "ui/screens/common/screen_loader.h"

#include <QQmlComponent>
#include <QQmlContext>
#include <QQmlEngine>

namespace ui {

QObject* createFromQml(const QString& qml, QObject* vm, QQmlContext* context, QQuickItem* parent) {
  QQmlComponent component(context->engine(), QUrl("qrc:/ui/screens/" + qml));
  QObject* root = component.isReady() ? component.beginCreate(context) : nullptr;
  if (root) {
    if (vm) {
      QQmlEngine::setObjectOwnership(vm, QQmlEngine::CppOwnership);
      component.setInitialProperties(root, {{"vm", QVariant::fromValue(vm)}});
    }
    if (auto* item = qobject_cast<QQuickItem*>(root)) item->setParentItem(parent);
    component.completeCreate();
  }
  if (component.isError()) qWarning("%s", qUtf8Printable(component.errorString()));
  return root;
}

ScreenLoader::ScreenLoader() { setFlag(ItemIsFocusScope); }

ScreenLoader::~ScreenLoader() { unload(); }

void ScreenLoader::setScreen(const Screen& screen) {
  const bool other = screen.id != screen_.id;
  screen_ = screen;
  if (other && isComponentComplete() && !std::exchange(load_is_due_, true)) {
    QMetaObject::invokeMethod(this, &ScreenLoader::load, Qt::QueuedConnection);
  }
}

void ScreenLoader::componentComplete() {
  QQuickItem::componentComplete();
  load();
}

void ScreenLoader::geometryChanged(const QRectF& now, const QRectF& before) {
  if (item_) item_->setSize(now.size());
  QQuickItem::geometryChanged(now, before);
}

void ScreenLoader::unload() {
  // Inner screens first: one that a Repeater has made would linger, and its model with it.
  const auto unload_below = [](const auto& self, QQuickItem* item) -> void {
    for (QQuickItem* child : item->childItems()) {
      if (auto* inner = qobject_cast<ScreenLoader*>(child)) {
        inner->unload();
      } else {
        self(self, child);
      }
    }
  };
  if (item_) unload_below(unload_below, item_.get());
  item_.reset();
  model_.reset();
}

void ScreenLoader::load() {
  load_is_due_ = false;
  unload();
  const Screen screen = screen_;  // Making the model may ask for the next one.
  if (screen.makeModel) model_ = screen.makeModel();
  if (!screen.qml.isEmpty()) {
    item_.reset(qobject_cast<QQuickItem*>(createFromQml(screen.qml, vm(), qmlContext(this), this)));
  }
  if (item_) {
    const auto follow = [this, item = item_.get()] {
      setImplicitSize(item->implicitWidth(), item->implicitHeight());
    };
    connect(item_.get(), &QQuickItem::implicitWidthChanged, this, follow);
    connect(item_.get(), &QQuickItem::implicitHeightChanged, this, follow);
    follow();
    item_->setSize(size());
    if (!scopedFocusItem()) item_->setFocus(true);
  } else {
    setImplicitSize(0, 0);
  }
  emit loaded();
}

}  // namespace ui
