// Shows a Screen inside another: `ScreenLoader { screen: vm.page }`.
#pragma once

#include <QQuickItem>
#include <memory>

#include "ui/shell/screen.h"

class QQmlContext;

namespace ui {

// The root object of a file below ui/screens/, with `vm` set unless that is null. After a warning,
// null when the file doesn't load.
QObject* createFromQml(const QString& qml, QObject* vm, QQmlContext* context, QQuickItem* parent);

// The screen's item fills it and lends it its implicit size. Another screen replaces it
// on the loop's next turn, so a click may end the screen that it came from.
class ScreenLoader : public QQuickItem {
  Q_OBJECT
  Q_PROPERTY(ui::Screen screen READ screen WRITE setScreen)
  Q_PROPERTY(QObject* vm READ vm NOTIFY loaded)

 public:
  ScreenLoader();
  ~ScreenLoader() override;

  const Screen& screen() const { return screen_; }
  void setScreen(const Screen& screen);
  QObject* vm() const { return model_.get(); }

 signals:
  void loaded();

 private:
  void componentComplete() override;
  void geometryChanged(const QRectF& now, const QRectF& before) override;
  void unload();
  void load();

  Screen screen_;
  bool load_is_due_ = false;
  std::shared_ptr<QObject> model_;
  std::unique_ptr<QQuickItem> item_;
};

}  // namespace ui
