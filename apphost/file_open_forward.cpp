#include "apphost/file_open_forward.h"

#include <QFileOpenEvent>
#include <QTimer>
#include <cstdio>

#include "apphost/instance_socket.h"
#include "common/places.h"
#include "platform/unicode.h"

namespace apphost {
namespace {

// The file may have started the application, whose interface doesn't listen yet.
constexpr int kLastAttempt = 40;
constexpr std::chrono::milliseconds kPause(250);

}  // namespace

bool FileOpenForward::handleOpen(const QList<QUrl>& urls) {
  bool taken = false;
  for (const QUrl& url : urls) {
    if (!url.isLocalFile()) continue;
    forward(unicodeNFC(url.toLocalFile().toStdString()), 0);
    taken = true;
  }
  return taken;
}

bool FileOpenForward::eventFilter(QObject*, QEvent* event) {
  return event->type() == QEvent::FileOpen &&
         handleOpen({static_cast<QFileOpenEvent*>(event)->url()});
}

void FileOpenForward::forward(const std::string& path, int attempt) {
  const std::string product = GetSDKName();
  if (product.empty()) return;
  const auto outcome =
      InstanceSocket::send(ui::InstanceFileLockList(path), ui::instanceSocketName(product)).outcome;
  if (outcome == InstanceSocket::SendResult::noListener && attempt < kLastAttempt) {
    QTimer::singleShot(kPause, this, [this, path, attempt] { forward(path, attempt + 1); });
  } else if (outcome != InstanceSocket::SendResult::lineSent) {
    std::fprintf(stderr, "%s open: 첫 인스턴스에 넘기지 못했다\n", product.c_str());
  }
}

}  // namespace apphost
