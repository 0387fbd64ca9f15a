#include "fileview/parts/file_looks.h"

#include <QFileIconProvider>
#include <QLabel>
#include <QMimeDatabase>
#include <QPixmapCache>

#include "widgets/controls/flat_loading.h"
#include "widgets/kit/form.h"

namespace {

constexpr int kIconSide = 16;

// Divides `value` down, and returns the unit that it is in then.
const char* Scale(double& value, double base, std::initializer_list<const char*> units) {
  auto unit = units.begin();
  for (; value >= base && unit + 1 != units.end(); ++unit) value /= base;
  return *unit;
}

QIcon IconOfExtension(const QString& extension) {
  const QIcon plain = QFileIconProvider().icon(QFileIconProvider::File);
  if (extension.isEmpty()) return plain;
  const QMimeType type =
      QMimeDatabase().mimeTypeForFile("file." + extension, QMimeDatabase::MatchExtension);
  return QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName(), plain));
}

}  // namespace

QString FormatSizeForFB(double bytes) {
  if (bytes < 0) return "";
  if (bytes < 1024) return QString::number(bytes) + " B";
  const char* unit = Scale(bytes, 1024, {" B", " KB", " MB", " GB", " TB", " PB"});
  return QString::number(bytes, 'f', 1) + unit;
}

QString FormatSize(double value, int precision, float base) {
  const char* unit =
      Scale(value, base, {"byte(s)", "KB", "MB", "GB", "TB", "PB", "EB", "ZB", "YB"});
  return QString::number(value, 'f', precision) + unit;
}

QPixmap fileIcon(const QString& name, FILE_ATTRIBUTE attribute) {
  const bool folder = attribute & kAttrFolder;
  const QString extension = name.contains('.') ? name.section('.', -1).toLower() : QString();
  const QString key = folder ? "fileview/folder" : "fileview/file." + extension;
  QPixmap icon;
  if (QPixmapCache::find(key, &icon)) return icon;
  icon = (folder ? QFileIconProvider().icon(QFileIconProvider::Folder) : IconOfExtension(extension))
             .pixmap(kIconSide, kIconSide);
  QPixmapCache::insert(key, icon);
  return icon;
}

QString BrowserImage(const char* file) { return QString(":/FileBrowser/Resources/") + file; }

void ShowPicture(QLabel* label, const QString& path) {
  label->setFixedSize(42, 42);
  if (const QPixmap picture(path); !picture.isNull())
    label->setPixmap(picture.scaled(label->size(), Qt::KeepAspectRatio, Qt::SmoothTransformation));
}

void PaintAmber(QWidget* header) {
  QPalette palette = header->palette();
  palette.setColor(QPalette::Window, QColor(255, 187, 0));
  header->setAutoFillBackground(true);
  header->setPalette(palette);
}

QLabel* MakeHeaderLabel(const char* name) {
  QLabel* label = form::PlainLabel(name);
  QFont font = label->font();
  font.setPointSize(12);
  label->setFont(font);
  label->setStyleSheet("QLabel { color : black; }");
  return label;
}

FlatLoading* MakeSpinner() {
  auto* spinner = form::Make<FlatLoading>("spinner");
  spinner->setFixedSize(30, 30);
  spinner->setFrameShape(QFrame::NoFrame);
  spinner->setFocusPolicy(Qt::NoFocus);
  spinner->MakeTransparent();
  return spinner;
}
