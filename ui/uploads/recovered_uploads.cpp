#include "ui/uploads/recovered_uploads.h"

#include <QSet>
#include <algorithm>
#include <fstream>
#include <map>

#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "common/text.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

namespace fs = std::filesystem;

constexpr char kJournal[] = "kept.jsonl", kSeen[] = ".seen";

// Newest first, where they are batches. One that can't be read hides no other.
std::vector<fs::path> subfolders(const fs::path& folder) {
  std::vector<fs::path> folders;
  std::error_code error, not_a_folder;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->is_directory(not_a_folder)) folders.push_back(entry->path());
  }
  std::ranges::sort(folders, std::greater());
  return folders;
}

std::vector<JsonObject> lines(const std::string& journal) {
  std::vector<JsonObject> lines;
  for (const std::string& text : tokenize(journal, '\n')) {
    if (auto line = JsonObject::Parse(text); line && line->IsObject())
      lines.push_back(std::move(*line));
  }
  return lines;
}

}  // namespace

QString resolveRecoveredUploadsRoot() {
  return QString::fromStdString(GetSettingsPath("Recovered"));
}

std::optional<RecoveredUploads> scanRecoveredUploads(const QString& root) {
  RecoveredUploads found;
  for (const fs::path& drive : subfolders(root.toStdString())) {
    for (const fs::path& batch : subfolders(drive)) {
      std::error_code unknown;
      if (fs::exists(batch / kSeen, unknown)) continue;
      const std::optional<std::string> journal = ReadWholeFile(batch / kJournal);
      if (!journal) continue;
      found.batches.push_back({batch, journal->size()});
      for (const JsonObject& line : lines(*journal)) {
        const QString event = textOrEmpty(line, "event"), server = textOrEmpty(line, "server");
        found.kept += event == "kept";
        const bool damaged = textOrEmpty(line, "reason") == "damaged";
        found.notKept += event == "not_kept" && !damaged;
        found.damaged += event == "not_kept" && damaged;
        found.serverCut += event == "server" &&
                           (server == "may_be_cut" || server == "left" || server == "unknown");
      }
    }
  }
  if (found.kept + found.notKept + found.damaged == 0) return std::nullopt;
  return found;
}

QStringList recoveredUploadsPlaces(const QString& root) {
  const fs::path path = root.toStdString();
  std::error_code unknown;
  if (!fs::is_directory(path, unknown)) return {QString::fromStdString(path.parent_path())};
  QStringList places{root};
  for (const fs::path& drive : subfolders(path)) {
    places << QString::fromStdString(drive);
    for (const fs::path& batch : subfolders(drive)) {
      places << QString::fromStdString(batch);
      const fs::path journal = batch / kJournal;
      if (fs::exists(journal, unknown)) places << QString::fromStdString(journal);
    }
  }
  return places;
}

void markRecoveredUploadsSeen(const RecoveredUploads& scanned) {
  for (const auto& [folder, size] : scanned.batches) {
    // The mark comes first: a drive adds to a batch until it sees that.
    std::ofstream(folder / kSeen).close();
    std::error_code error;
    if (fs::file_size(folder / kJournal, error) != size && !error)
      fs::remove(folder / kSeen, error);
  }
}

QHash<QString, QString> findRecoveredUploads(const QString& root, const QStringList& keys) {
  std::map<QString, QSet<QString>> sought;  // The paths on each drive.
  for (const QString& key : keys) {
    const QString drive = key.section('/', 0, 0);
    if (!root.isEmpty() && IsPlainName(drive.toStdString()))
      sought[drive].insert(key.mid(drive.size()));
  }

  QHash<QString, QString> copies;
  for (auto& [drive, paths] : sought) {
    for (const fs::path& batch : subfolders((root + '/' + drive).toStdString())) {
      if (paths.isEmpty()) break;
      std::map<QString, QString> files;  // Without a name where the newest content was not kept.
      for (const JsonObject& line : lines(ReadWholeFile(batch / kJournal).value_or(""))) {
        const QString path = textOrEmpty(line, "path"), event = textOrEmpty(line, "event");
        const bool of_drive = !line["drive"].IsValid() || textOrEmpty(line, "drive") == drive;
        if (!of_drive || !paths.contains(path)) continue;
        if (event == "kept" && line["file"].IsText()) files[path] = textOrEmpty(line, "file");
        if (event == "not_kept") files[path].clear();
      }
      for (const auto& [path, file] : files) {
        const QString copy = QString::fromStdString(batch) + '/' + file;
        std::error_code missing;
        const bool found = fs::is_regular_file(copy.toStdString(), missing);
        if (found) copies[drive + path] = copy;
        if (found || file.isEmpty()) paths.remove(path);
      }
    }
  }
  return copies;
}

QHash<QString, QString> listRecoveredUploads(const QString& root) {
  struct Copy {
    QString key, keyInBatch, path;
  };
  std::vector<Copy> found;
  QStringList keys;
  for (const fs::path& drive : subfolders(root.toStdString())) {
    const QString label = QString::fromStdString(drive.filename());
    for (const fs::path& batch : subfolders(drive)) {
      for (const JsonObject& line : lines(ReadWholeFile(batch / kJournal).value_or(""))) {
        const QString file = textOrEmpty(line, "file");
        const fs::path copy = batch / file.toStdString();
        std::error_code missing;
        if (textOrEmpty(line, "event") != "kept" || !fs::is_regular_file(copy, missing)) continue;
        keys << label + textOrEmpty(line, "path");
        found.push_back({keys.last(),
                         label + '/' + QString::fromStdString(batch.filename()) + '/' + file,
                         QString::fromStdString(copy)});
      }
    }
  }
  QHash<QString, QString> copies = findRecoveredUploads(root, keys);
  for (const Copy& copy : found) {
    if (copies.value(copy.key) != copy.path) copies[copy.keyInBatch] = copy.path;
  }
  return copies;
}

}  // namespace ui
