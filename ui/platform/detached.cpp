#include "ui/platform/detached.h"

#include <QProcess>
#include <stdexcept>

#include "common/path.h"
#include "common/places.h"

namespace ui {

qint64 startDetached(const QString& program) {
  QProcess process;
  process.setProgram(program);
  process.setWorkingDirectory("/");  // Or it might keep a drive from being unmounted.
  process.setStandardInputFile(QProcess::nullDevice());
  process.setStandardOutputFile(QProcess::nullDevice());
  process.setStandardErrorFile(QProcess::nullDevice());
  qint64 pid = 0;
  if (process.startDetached(&pid)) return pid;
  throw std::runtime_error("could not start " + program.toStdString());
}

QString bundlePath(const QString& below_contents) {
  const std::string contents = ParentPath(remove_tail_slashes(GetResourcePath()));
  return QString::fromStdString(contents) + "/" + below_contents;
}

}  // namespace ui
