#include "ui/desktop/opener.h"

#include <QDir>
#include <QFileInfo>
#include <QUrl>

#include "common/trust.h"
#include "platform/workspace.h"
#include "ui/desktop/desktop.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

// An opener gives up a file manager that doesn't answer it after 25 s. Nothing waits for its
// success.
constexpr std::chrono::seconds kTimeToFailForAFolder(30);
// A sign-in goes on only after this.
constexpr std::chrono::seconds kTimeToFailForAPage(2);

// On a worker, with every look at the path: it may lie on a drive that hangs.
Task<bool> inFileManager(QString path, bool (*show)(const QString& absolute_path)) {
  if (path.isEmpty()) co_return false;
  auto job = [path = QDir::cleanPath(QDir().absoluteFilePath(path)), show] { return show(path); };
  try {
    co_return co_await runOnWorker(std::move(job));
  } catch (const std::exception& error) {
    TsLog::w("ui", "파일 탐색기를 열지 못했다", error);
  }
  co_return false;
}

bool open(const QString& path) {
  return QFileInfo::exists(path) &&
         platform::OpenWithDefaultProgram(path.toStdString(), kTimeToFailForAFolder);
}

bool reveal(const QString& path) {
  const QFileInfo file(path);
  return (file.isFile() && platform::SelectInFileManager(path.toStdString())) || open(file.path());
}

}  // namespace

Task<bool> openPath(QString path) { return inFileManager(std::move(path), open); }

Task<bool> revealFile(QString path) { return inFileManager(std::move(path), reveal); }

bool isWebAddress(const QString& address) {
  const QUrl url(address);
  return (url.scheme() == "http" || url.scheme() == "https") && !url.host().isEmpty();
}

Task<bool> openExternalUrl(QString address) {
  const QUrl url(address);
  if (!url.isValid()) co_return false;
  try {
    if (isWebAddress(address)) {
      // A page of our server may be one to sign in on.
      auto job = [address = url.toEncoded().toStdString()] {
        return MaySendSecretsTo(address) &&
               platform::OpenWithDefaultProgram(address, kTimeToFailForAPage);
      };
      const bool opened = co_await runOnWorker(std::move(job));
      if (opened) co_return true;
    }
    TsLog::w("ui", "외부 브라우저를 열지 못했다");
  } catch (const std::exception& error) {
    TsLog::w("ui", "외부 브라우저 열기가 실패했다", error);
  }
  co_return false;
}

}  // namespace ui
