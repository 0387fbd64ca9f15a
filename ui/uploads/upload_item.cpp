#include "ui/uploads/upload_item.h"

#include <QStringList>
#include <algorithm>

#include "ui/util/size_format.h"

namespace ui {

QString uploadFileName(const QString& path) {
  const QStringList parts = QString(path).replace('\\', '/').split('/', Qt::SkipEmptyParts);
  return parts.isEmpty() ? path : parts.last();
}

double uploadProgress(const UploadItem& item) {
  return item.total > 0 ? std::clamp(static_cast<double>(item.sent) / item.total, 0.0, 1.0) : 0;
}

QString formatUploadSpeed(double bytesPerSecond) { return formatSize(bytesPerSecond) + "/s"; }

}  // namespace ui
