// The folder in which drives keep what they could not upload: <root>/<drive>/<batch>/ holds the
// files and their journal. These read the disk: call them on a worker. They throw nothing.
#pragma once

#include <QHash>
#include <QStringList>
#include <filesystem>
#include <optional>
#include <vector>

namespace ui {

// Empty for a user without a home folder.
QString resolveRecoveredUploadsRoot();

struct RecoveredUploads {
  struct Batch {
    std::filesystem::path folder;
    std::uintmax_t journalSize;  // So much of it has been counted.
    bool operator==(const Batch&) const = default;
  };
  bool operator==(const RecoveredUploads&) const = default;

  std::vector<Batch> batches;
  int kept = 0;
  int notKept = 0;
  int damaged = 0;  // There is a copy, but a power cut may have taken content.
  int serverCut = 0;
};

// The batches of which the user has not been told. Nothing unless they have a file, kept or not.
std::optional<RecoveredUploads> scanRecoveredUploads(const QString& root);

// The folders and journals of which one changes when a drive keeps a file.
QStringList recoveredUploadsPlaces(const QString& root);

// But for a batch that has grown since the scan: that one stays to be told of.
void markRecoveredUploadsSeen(const RecoveredUploads& scanned);

// The newest kept copies of the uploads with these keys, by key.
QHash<QString, QString> findRecoveredUploads(const QString& root, const QStringList& keys);

// All kept copies that are still there, but for those that may be damaged: their row would ask to
// copy them back. An older one of the same file has its batch in its key.
QHash<QString, QString> listRecoveredUploads(const QString& root);

}  // namespace ui
