#include "browse/upload_notes.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <filesystem>

#include "browse/file_record.h"
#include "browse/result.h"
#include "common/crypto.h"
#include "common/files.h"
#include "common/json_of.h"
#include "common/path.h"
#include "platform/disk.h"

namespace tsbr {
namespace {

constexpr char kUnfinished[] = ".new-";  // A note that has yet to be locked and written.

JsonObject ToJson(const UploadNote& note) {
  JsonObject json = JsonOf({{"source", note.source},
                            {"folder", note.folder},
                            {"name", note.name},
                            {"draft", note.draft},
                            {"size", note.size},
                            {"whole", note.whole},
                            {"aside", note.aside}});
  if (note.old) json.Insert("old", FileToJson(*note.old));
  return json;
}

std::optional<UploadNote> ReadNote(const std::string& path) {
  const auto json = JsonObject::Parse(ReadWholeFile(path).value_or(""));
  if (!json || json->TextAt("name").empty() || json->TextAt("draft").empty()) return std::nullopt;
  UploadNote note{.source = json->TextAt("source"),
                  .folder = json->TextAt("folder"),
                  .name = json->TextAt("name"),
                  .draft = json->TextAt("draft"),
                  .size = json->NumberAt("size"),
                  .whole = json->BoolAt("whole"),
                  .aside = json->TextAt("aside")};
  _FS_FILE_V2 old;
  if (json->Find("old") && JsonToFile(Dump((*json)["old"]).c_str(), &old)) note.old = old;
  return note;
}

std::unique_ptr<HiddenNames> Hide(const UploadNote& note) {
  std::vector<std::string> names = {note.draft};
  if (!note.aside.empty()) names.push_back(note.aside);
  return std::make_unique<HiddenNames>(note.folder, names);
}

}  // namespace

HeldNote::HeldNote(const std::string& notes, UploadNote note)
    : note_(std::move(note)), hidden_(Hide(note_)) {
  if (notes.empty() || !CreateDirectoryRecursively(notes, 0700)) return;
  const std::string id = NewUUID(), unfinished = JoinPath(notes, kUnfinished + id);
  file_.reset(open(unfinished.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!file_) return;
  flock(file_.get(), LOCK_EX);
  Write();
  path_ = JoinPath(notes, id);
  if (rename(unfinished.c_str(), path_.c_str()) == 0) return;
  unlink(unfinished.c_str());
  path_.clear();
}

void HeldNote::Change(UploadNote note) {
  note_ = std::move(note);
  hidden_ = Hide(note_);
  Write();
}

void HeldNote::Write() {
  if (!file_) return;
  std::string text = ToJson(note_).ToText();
  text.resize(length_ = std::max(length_, text.size()), ' ');  // Over all of the former text.
  std::ignore = platform::WriteAt(file_.get(), text.data(), text.size(), 0);
}

void HeldNote::Drop() {
  if (!path_.empty()) unlink(path_.c_str());
  path_.clear();
}

std::vector<HeldNote> TakeAbandonedNotes(const std::string& notes,
                                         const std::optional<std::string>& folder) {
  std::vector<HeldNote> taken;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(notes, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string path = entry->path();
    if (get_file_name(path).starts_with(kUnfinished)) continue;
    HeldNote held;
    held.file_.reset(open(path.c_str(), O_RDWR | O_CLOEXEC));
    if (!held.file_ || flock(held.file_.get(), LOCK_EX | LOCK_NB) != 0) continue;
    const std::optional<UploadNote> note = ReadNote(path);  // Gone if it was dropped meanwhile.
    if (!note || (folder && note->folder != *folder)) continue;
    held.note_ = *note;
    held.hidden_ = Hide(*note);
    held.path_ = path;
    held.length_ = entry->file_size(error);
    taken.push_back(std::move(held));
  }
  return taken;
}

}  // namespace tsbr
