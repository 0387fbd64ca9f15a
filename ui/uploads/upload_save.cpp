#include "ui/uploads/upload_save.h"

#include <filesystem>

#include "common/path.h"
#include "common/scope_exit.h"
#include "platform/disk.h"

namespace ui {
namespace {

namespace fs = std::filesystem;

fs::path pathOf(const QString& text) { return text.toStdString(); }

bool isDriveLetter(const QString& part) {
  return part.size() == 2 && part[1] == ':' && part[0].unicode() < 128 && part[0].isLetter();
}

}  // namespace

QStringList sanitizeSegments(const QString& originPath) {
  QStringList segments;
  for (const QString& part : QString(originPath).replace('\\', '/').split('/')) {
    if (IsPlainName(part.toStdString()) && !isDriveLetter(part)) segments << part;
  }
  return segments;
}

QString saveTargetFor(const QString& folder, const QString& originPath) {
  const QStringList segments = sanitizeSegments(originPath);
  if (folder.isEmpty() || segments.isEmpty()) return {};
  return folder + (folder.endsWith('/') ? "" : "/") + segments.join('/');
}

void checkSaveTarget(const QString& target, const QString& mountPoint) {
  if (!pathOf(target).is_absolute()) throw std::invalid_argument("the target is not absolute");
  if (PathBelow(fs::weakly_canonical(pathOf(mountPoint)).native(),
                fs::weakly_canonical(pathOf(target)).native())) {
    throw std::invalid_argument("the target lies on the drive itself");
  }
}

void makeParentFolder(const QString& target) {
  fs::create_directories(pathOf(target).parent_path());
}

QString FreeSaveTargets::claim(const QString& wanted) {
  makeParentFolder(wanted);
  const QString folder = wanted.left(wanted.lastIndexOf('/') + 1), name = wanted.mid(folder.size());
  const auto [known, is_new] = folders_.try_emplace(folder);
  ConflictNameResolver& names = known->second;
  if (is_new) {
    for (const auto& entry : fs::directory_iterator(pathOf(folder))) {
      names.add(QString::fromStdString(entry.path().filename()));
    }
  }
  for (;;) {  // A batch can be long, and the folder is listed only once.
    const QString target = folder + names.claim(name);
    if (!fs::exists(fs::symlink_status(pathOf(target)))) return target;
  }
}

void copyFromDrive(const QString& source, const QString& target) {
  const fs::path place = fs::weakly_canonical(pathOf(target));
  const fs::path beside =
      place.parent_path() /
      pathOf(temporaryNameFor(QString::fromStdString(place.filename()), "save"));
  const ScopeExit remove_rest([&] {
    std::error_code gone;
    fs::remove(beside, gone);
  });
  fs::copy_file(pathOf(source), beside);
  if (const int error = platform::FlushFile(beside)) {
    throw std::system_error(error, std::generic_category(), "the copy did not reach the disk");
  }
  fs::rename(beside, place);
}

}  // namespace ui
