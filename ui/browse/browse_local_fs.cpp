#include "ui/browse/browse_local_fs.h"

#include <fcntl.h>

#include <filesystem>

#include "common/path.h"
#include "platform/disk.h"
#include "platform/unicode.h"
#include "platform/unique_fd.h"
#include "ui/browse/conflict_name_resolver.h"
#include "ui/browse/file_entry.h"
#include "ui/browse/flow.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

// Not QDir: it leaves out names that aren't UTF-8, without a word.
namespace fs = std::filesystem;

fs::path pathOf(const QString& text) { return text.toStdString(); }
QString textOf(const fs::path& path) { return QString::fromStdString(path.native()); }

BrowseLocalFile chosenFile(const QString& path) {
  std::error_code error;
  const qint64 size = fs::file_size(pathOf(path), error);
  if (error) TsLog::w("browse", "로컬 크기 조회 실패 — 0 으로 본다", error.message());
  return {.localPath = path, .name = browseBasename(path), .sizeBytes = error ? 0 : size};
}

void addFilesBelow(const QString& chosen, std::vector<BrowseLocalFile>& files) {
  fs::path top = pathOf(chosen).lexically_normal();
  if (!top.has_filename()) top = top.parent_path();
  const auto add = [&](const fs::path& path, qint64 size, LocalFileTrouble trouble) {
    if (!platform::IsUtf8(path.native())) trouble = LocalFileTrouble::badName;
    files.push_back(
        {.localPath = textOf(path),
         .remoteDir = browseParentOf(textOf(path.lexically_relative(top.parent_path()))),
         .name = textOf(path.filename()),
         .sizeBytes = size,
         .trouble = trouble});
  };
  std::vector<fs::path> folders = {top};
  while (!folders.empty()) {
    const fs::path folder = std::move(folders.back());
    folders.pop_back();
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
      std::error_code gone;
      const fs::file_status status = entry->symlink_status(gone);
      if (fs::is_directory(status)) folders.push_back(entry->path());
      if (!fs::is_regular_file(status)) continue;
      const auto size = entry->file_size(gone);
      add(entry->path(), gone ? 0 : size, LocalFileTrouble::none);
    }
    if (!error) continue;
    TsLog::w("browse", "로컬 폴더를 읽지 못했다 — 나머지는 올린다", error.message());
    add(folder, 0, LocalFileTrouble::unreadable);
  }
}

// The user may delete the original as soon as the row says "done".
QString keep(const QString& partial, const QString& path) {
  const fs::path folder = pathOf(path).parent_path();
  int error = platform::FlushFile(pathOf(partial));
  if (error != 0 && error != EINVAL) {  // Not every disk knows the call.
    throw std::system_error(error, std::generic_category());
  }
  ConflictNameResolver tried(ConflictNameResolver::Compare::exact);
  fs::path target;
  do {
    target = folder / pathOf(tried.claim(browseBasename(path)));
    error = platform::RenameWithoutReplacing(pathOf(partial), target);
  } while (error == EEXIST);
  if (error != 0) throw std::system_error(error, std::generic_category());
  // Failing this, a power cut leaves the whole file under its temporary name.
  std::ignore = platform::FlushFolder(folder);
  return textOf(target);
}

}  // namespace

Task<QStringList> BrowseLocalFs::namesIn(QString folder) {
  return whileAlive(this, runOnWorker([folder] {
                      QStringList names;
                      try {
                        if (!fs::exists(pathOf(folder))) return names;
                        for (const auto& entry : fs::directory_iterator(pathOf(folder))) {
                          names.append(textOf(entry.path().filename()));
                        }
                      } catch (const fs::filesystem_error& error) {
                        TsLog::w("browse", "다운로드 폴더를 읽지 못했다", error);
                      }
                      return names;
                    }));
}

Task<bool> BrowseLocalFs::isDirectory(QString path) {
  return whileAlive(this, runOnWorker([path] {
                      std::error_code error;
                      const bool is_folder = fs::is_directory(pathOf(path), error);
                      if (error)
                        TsLog::w("browse", "폴더인지 알 수 없다 — 파일로 본다", error.message());
                      return is_folder;
                    }));
}

Task<> BrowseLocalFs::deletePartial(QString path) {
  return whileAlive(this, runOnWorker([path] {
                      std::error_code error;
                      fs::remove(pathOf(path), error);
                      if (error)
                        TsLog::w("browse", "실패한 다운로드 조각을 지우지 못했다", error.message());
                    }));
}

Task<std::vector<BrowseLocalFile>> BrowseLocalFs::walk(QStringList files, QStringList folders) {
  return whileAlive(this, runOnWorker([files, folders] {
                      std::vector<BrowseLocalFile> found;
                      for (const QString& file : files) found.push_back(chosenFile(file));
                      for (const QString& folder : folders) addFilesBelow(folder, found);
                      return found;
                    }));
}

Task<QString> BrowseLocalFs::createPartial(QString path) {
  return whileAlive(this, runOnWorker([path] {
                      const fs::path folder = pathOf(path).parent_path();
                      fs::create_directories(folder);
                      const fs::path partial =
                          folder / pathOf(temporaryNameFor(browseBasename(path), "download"));
                      if (!platform::UniqueFd(open(
                              partial.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666))) {
                        throw std::system_error(errno, std::generic_category());
                      }
                      return textOf(partial);
                    }));
}

Task<QString> BrowseLocalFs::keepPartial(QString partial, QString path) {
  return whileAlive(this, runOnWorker([partial, path] { return keep(partial, path); }));
}

}  // namespace ui
