#include "connectors/swift/segments.h"

#include <algorithm>

#include "common/http/http_status.h"
#include "common/log.h"
#include "common/text.h"
#include "connectors/swift/records.h"

namespace SWIFT {
namespace {

constexpr char kQueryName[] = "GetSegmentFilePaths";

std::string NoteOf(const Segments& segments) { return segments.front() + ".users"; }

// Hands each member of the body to `read`. False when that is no JSON array.
template <class Read>
bool ReadArray(const _CURLRTN& answer, Read read) {
  const std::optional<JsonObject> array = JsonObject::Parse(answer.Body());
  if (!array || !array->IsArray()) return false;
  std::ranges::for_each(array->ItemsAt(""), read);
  return true;
}

}  // namespace

AERROR SegmentKeeper::Find(const std::string& path, Segments& segments) const {
  segments.clear();
  _CURLRTN answer;
  const AERROR probed = ask_(kQueryName, {"HEAD", path, ObjectItself(), Newest()}, &answer);
  if (probed != AERROR::SUCCESS) return probed;
  if (!EqualsIgnoreCase(answer.Header("X-Static-Large-Object"), "true")) return AERROR::SUCCESS;

  const auto take = [&](const JsonObject& member) {
    std::string segment = member.TextAt("name");
    if (segment.starts_with('/')) segment.erase(0, 1);
    if (IsObject(segment)) segments.push_back(std::move(segment));
  };
  const AERROR fetched = ask_(kQueryName, {"GET", path, ObjectItself(), Newest()}, &answer);
  if (fetched == AERROR::RETRY) return fetched;
  return fetched == AERROR::SUCCESS && ReadArray(answer, take) ? AERROR::SUCCESS
                                                               : AERROR::FILE_READ_FAILED;
}

AERROR SegmentKeeper::Share(const Segments& segments, const std::string& source,
                            const std::string& target) const {
  if (segments.empty()) return AERROR::SUCCESS;
  Users users = {source, target};
  if (const AERROR result = ReadNote(segments, users); result != AERROR::SUCCESS) return result;
  JsonObject note;
  for (const std::string& user : users) note.InsertArrayItem(user);
  _CURLRTN answer;
  const Request put = {
      .method = "PUT", .path = NoteOf(segments), .body = note.ToText(), .only_asks = true};
  const AERROR result = ask_("Move", put, &answer);
  // Where no note can be written, no segment can be deleted either.
  const bool out_of_reach = answer.status == http::kForbidden || result == AERROR::FILE_NOT_FOUND;
  return out_of_reach ? AERROR::SUCCESS : result;
}

void SegmentKeeper::Unshare(const Segments& segments, const std::string& target) const {
  Users users;
  if (segments.empty() || ReadNote(segments, users) != AERROR::SUCCESS) return;
  users.erase(target);
  if (!MayBeUsed(segments, users)) Discard(NoteOf(segments));
}

void SegmentKeeper::Release(const Segments& segments) const {
  if (segments.empty()) return;
  Users users;
  if (ReadNote(segments, users) != AERROR::SUCCESS || MayBeUsed(segments, users)) {
    TS_LOG(WARNING, kLogProtocol, "%s [%s] stays: another file may use it", __func__,
           segments.front().c_str());
    return;
  }
  for (const std::string& segment : segments) Discard(segment);
  if (!users.empty()) Discard(NoteOf(segments));
}

// Adds to `users`; mostly there is no note.
AERROR SegmentKeeper::ReadNote(const Segments& segments, Users& users) const {
  _CURLRTN answer;
  const AERROR result = ask_(kQueryName, {"GET", NoteOf(segments), {}, Newest()}, &answer);
  if (result == AERROR::FILE_NOT_FOUND) return AERROR::SUCCESS;
  if (result != AERROR::SUCCESS) return result;
  const auto take = [&](const JsonObject& user) { users.insert(user.TextAt("")); };
  return ReadArray(answer, take) ? AERROR::SUCCESS : AERROR::FAILED;
}

bool SegmentKeeper::MayBeUsed(const Segments& segments, const Users& users) const {
  return std::ranges::any_of(users, [&](const std::string& user) {
    Segments listed;
    const AERROR result = Find(user, listed);
    return result == AERROR::SUCCESS ? listed == segments : result != AERROR::FILE_NOT_FOUND;
  });
}

void SegmentKeeper::Discard(const std::string& path) const {
  const AERROR result = ask_("_Delete", {"DELETE", path}, nullptr);
  if (result != AERROR::SUCCESS && result != AERROR::FILE_NOT_FOUND) {
    TS_LOG(WARNING, kLogProtocol, "%s [%s] is left behind", __func__, path.c_str());
  }
}

}  // namespace SWIFT
