#pragma once

#include <QList>
#include <QObject>
#include <QUrl>

namespace apphost {

// Turns the files that the system asks the application to open into requests for their lists of
// locked files. It is an event filter of the application object.
class FileOpenForward : public QObject {
 public:
  // Whether there was a file among them.
  bool handleOpen(const QList<QUrl>& urls);

 private:
  bool eventFilter(QObject* watched, QEvent* event) override;
  void forward(const std::string& path, int attempt);
};

}  // namespace apphost
