// A file that lies in the upload spool of an FSKit drive, as the tool ts3cmd lists it.
#pragma once

#include <QSet>
#include <QString>
#include <chrono>
#include <optional>
#include <vector>

namespace ui {

enum class SpoolKind { failed, forgotten };

struct SpoolEntry {
  // Seconds since 1970.
  using Time = std::optional<qint64>;

  QString displayName() const;
  bool hasSidecar() const;
  QString rowId() const;
  bool canRequeue() const;
  Time time() const { return spooledAt ? spooledAt : quarantinedAt; }
  bool operator==(const SpoolEntry&) const = default;

  QString volumeKey;
  SpoolKind kind = SpoolKind::failed;
  QString uuid;
  QString remotePath;
  QString name;
  qint64 size = 0;
  Time spooledAt;
  Time quarantinedAt;
  qint64 resumeAttempts = 0;
  QString lastError;
  qint64 lastErrorCode = 0;
  bool hasPayload = false;
  bool payloadSizeOk = false;
  QSet<QString> notes;
  bool merged = false;  // Its record and its content were listed apart.
  bool incomplete = false;
  QString incompleteReason;
  qint64 payloadSize = 0;
};

bool isValidSpoolUuid(const QString& text);

struct ParsedSpoolList {
  int dropped = 0;
  std::optional<std::vector<SpoolEntry>>
      entries;  // In the order shown. Nothing for what is no list.
  int merged = 0;
};
ParsedSpoolList parseSpoolListCounted(const QString& text);

}  // namespace ui
