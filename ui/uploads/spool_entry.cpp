#include "ui/uploads/spool_entry.h"

#include <QRegularExpression>
#include <map>
#include <tuple>

#include "ui/util/json_fields.h"

namespace ui {
namespace {

constexpr char kOrphanPayload[] = "orphan payload";

SpoolEntry::Time timeMember(const JsonObject& item, const char* name) {
  constexpr qint64 kLatest = 8'640'000'000'000;
  const qint64 seconds = integerOf(item, name).value_or(0);
  return seconds > 0 && seconds <= kLatest ? std::optional(seconds) : std::nullopt;
}

std::optional<SpoolEntry> parseOne(const JsonObject& item) {
  const QString kind = textOrEmpty(item, "kind"), uuid = textOrEmpty(item, "uuid");
  const QStringList notes = textOrEmpty(item, "note").split(", ", Qt::SkipEmptyParts);
  if ((kind != "failed" && kind != "forgotten") || !isValidSpoolUuid(uuid) ||
      notes.contains("part")) {
    return std::nullopt;
  }
  return SpoolEntry{.volumeKey = textOrEmpty(item, "volume_key"),
                    .kind = kind == "failed" ? SpoolKind::failed : SpoolKind::forgotten,
                    .uuid = uuid,
                    .remotePath = textOrEmpty(item, "remote_path"),
                    .name = textOrEmpty(item, "name"),
                    .size = integerOf(item, "size").value_or(0),
                    .spooledAt = timeMember(item, "spooled_at"),
                    .quarantinedAt = timeMember(item, "quarantined_at"),
                    .resumeAttempts = integerOf(item, "resume_attempts").value_or(0),
                    .lastError = textOrEmpty(item, "last_error"),
                    .lastErrorCode = integerOf(item, "last_error_code").value_or(0),
                    .hasPayload = boolOf(item, "payload"),
                    .payloadSizeOk = boolOf(item, "payload_size_ok"),
                    .notes = {notes.begin(), notes.end()},
                    .incomplete = boolOf(item, "incomplete"),
                    .incompleteReason = textOrEmpty(item, "incomplete_reason"),
                    .payloadSize = integerOf(item, "payload_size").value_or(0)};
}

SpoolEntry merge(const std::vector<SpoolEntry>& group) {
  const auto content_rank = [](const SpoolEntry& entry) {
    return entry.hasPayload ? int{entry.incomplete} : 2;
  };
  SpoolEntry merged = *std::ranges::min_element(group, {}, content_rank);
  merged.merged = true;
  for (const SpoolEntry& entry : group) merged.notes += entry.notes;
  if (merged.hasPayload) merged.notes.remove("missing payload");

  const auto described = std::ranges::find_if(group, &SpoolEntry::hasSidecar);
  if (described == group.end()) return merged;
  merged.notes.remove(kOrphanPayload);
  merged.remotePath = described->remotePath;
  merged.name = described->name;
  merged.size = described->size;
  merged.spooledAt = described->spooledAt;
  merged.resumeAttempts = described->resumeAttempts;
  merged.lastError = described->lastError;
  merged.lastErrorCode = described->lastErrorCode;
  if (described->quarantinedAt) merged.quarantinedAt = described->quarantinedAt;
  return merged;
}

}  // namespace

QString SpoolEntry::displayName() const {
  const QString last = name.section('/', -1);
  return last.isEmpty() ? uuid + ".bin" : last;
}

bool SpoolEntry::hasSidecar() const {
  return !notes.contains(kOrphanPayload) && !notes.contains("bad sidecar");
}

QString SpoolEntry::rowId() const {
  return volumeKey + (kind == SpoolKind::failed ? "/failed/" : "/forgotten/") + uuid;
}

bool SpoolEntry::canRequeue() const {
  return !merged && kind == SpoolKind::failed && hasPayload && payloadSizeOk && hasSidecar() &&
         !incomplete;
}

bool isValidSpoolUuid(const QString& text) {
  static const QRegularExpression valid("\\A[A-Za-z0-9-]{1,64}\\z");
  return valid.match(text).hasMatch();
}

ParsedSpoolList parseSpoolListCounted(const QString& text) {
  ParsedSpoolList parsed;
  const auto list = JsonObject::Parse(text.toStdString());
  if (!list || !list->IsArray()) return parsed;
  std::map<QString, std::vector<SpoolEntry>> groups;
  for (int i = 0; i < list->GetArraySize(); ++i) {
    const auto entry = parseOne((*list)[i]);
    if (entry) groups[entry->uuid].push_back(*entry);
    parsed.dropped += !entry;
  }
  std::vector<SpoolEntry>& entries = parsed.entries.emplace();
  for (const auto& [uuid, group] : groups) {
    entries.push_back(group.size() == 1 ? group.front() : merge(group));
    parsed.merged += group.size() > 1;
  }
  std::ranges::sort(entries, {}, [](const SpoolEntry& entry) {
    return std::tuple(entry.kind, -entry.time().value_or(0), entry.uuid);
  });
  return parsed;
}

}  // namespace ui
