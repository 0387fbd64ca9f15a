// Something that the window can show: a QML file and the way to make its view model.
#pragma once

#include <QMetaType>
#include <QObject>
#include <functional>
#include <memory>

namespace ui {

struct Screen {
  using Maker = std::function<std::shared_ptr<QObject>()>;

  Screen() = default;
  Screen(QString qml, Maker make_model = nullptr)
      : qml(std::move(qml)), makeModel(std::move(make_model)), id(++count_) {}

  // Below ui/screens/: "drives/DrivesPage.qml". Empty for a host that only asks through dialogs.
  QString qml;
  // Called each time the screen appears. The result is the file's `vm`, and is destroyed right
  // after the file's items, before the next screen's is made.
  Maker makeModel;
  // Copies share it: they are the same screen.
  int id = 0;

 private:
  static inline int count_ = 0;
};

// Gives a page whose back arrow calls the argument.
using PageWithBack = std::function<Screen(std::function<void()> on_back)>;

}  // namespace ui

Q_DECLARE_METATYPE(ui::Screen)
