#include "browse/server_files.h"

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <string_view>

#include "common/folder_content.h"
#include "common/http/backoff.h"
#include "common/path.h"
#include "common/protocol_call.h"
#include "common/protocol_table.h"
#include "common/rfc3339.h"
#include "common/text.h"
#include "platform/unicode.h"

namespace tsbr {
namespace {

class OneName final : public IFileList {
 public:
  OneName(const std::string& folder, const std::string& name, _FS_FILE_V2* found)
      : folder_(folder), name_(name), found_(found) {}

  AERROR AddFile(const _FS_FILE_V2* file) override {
    if (!file || file->name != name_) return AERROR::SUCCESS;
    *found_ = *file;
    if (found_->parent.empty()) found_->parent = folder_;
    has_found_ = true;
    return AERROR::SUCCESS;
  }

  bool has_found() const { return has_found_; }

 private:
  const std::string& folder_;
  const std::string& name_;
  _FS_FILE_V2* const found_;
  bool has_found_ = false;
};

}  // namespace

ServerFiles::ServerFiles(IProtocol_V2& protocol) : protocol_(protocol) {
  char* text = nullptr;
  const AERROR result =
      CallProtocol(protocol, nullptr, [&](char**) { return protocol.GetType(&text); });
  const ProtocolRow& type = FindProtocol(result == AERROR::SUCCESS ? OrEmpty(text) : "");
  tells_kinds_ = type.Is(ProtocolRow::kShowsDisk);
  writes_in_place_ = type.Is(ProtocolRow::kWritesInPlace);
  keeps_twins_ = type.Is(ProtocolRow::kAllowsTwins);
  ids_are_paths_ = protocol.GetFeature() & (kFeaturePathIds | kFeatureStoredPathIds);
}

AERROR ServerFiles::LookUp(const std::string& id, unsigned kind, _FS_FILE_V2* found) const {
  *found = {};
  found->attr = kind;
  return CallProtocol(protocol_, nullptr,
                      [&](char** msg) { return protocol_.GetFileInfo(id.c_str(), found, msg); });
}

AERROR ServerFiles::Find(const std::string& folder, const std::string& name,
                         _FS_FILE_V2* found) const {
  if (!ids_are_paths_) return FindListed(folder, name, found);
  const std::string id = JoinPath(folder, name);
  // OpenSSH opens a folder like a file. Asked for either kind, it says which, and no more.
  AERROR result = tells_kinds_ ? LookUp(id, 0, found) : AERROR::SUCCESS;
  if (result == AERROR::SUCCESS && !(found->attr & kAttrFolder))
    result = LookUp(id, kAttrFile, found);
  if (IsNotFound(result) && !tells_kinds_) result = LookUp(id, kAttrFolder, found);
  if (result != AERROR::SUCCESS) return result;
  found->name = name;
  found->parent = folder;
  return result;
}

AERROR ServerFiles::FindListed(const std::string& folder, const std::string& name,
                               _FS_FILE_V2* found) const {
  *found = {};
  OneName sink(folder, name, found);
  const AERROR result = CallProtocol(protocol_, nullptr, [&](char** msg) {
    return protocol_.GetFileList(folder.c_str(), &sink, msg);
  });
  return result == AERROR::SUCCESS && !sink.has_found() ? AERROR::FILE_NOT_FOUND : result;
}

AERROR ServerFiles::Rename(_FS_FILE_V2& file, const std::string& name, std::string* message) const {
  _FS_FILE_V2 renamed = file;
  renamed.name = name;
  // A server may take two spellings for one name, and then finds the item itself.
  if (NameKey(name) != NameKey(file.name)) renamed.attr |= kAttrMustBeNew;
  for (BusyPauses pauses;;) {
    const AERROR result = CallProtocol(protocol_, message, [&](char** msg) {
      return protocol_.Rename(file.id.c_str(), file.parent.c_str(), &renamed, msg);
    });
    if (result == AERROR::SUCCESS) break;
    if (!MayCallAgain(result) || !pauses.Wait()) return result;
    if (!(renamed.attr & kAttrMustBeNew)) continue;
    // Somebody may have taken the name meanwhile, and the server would replace that file.
    _FS_FILE_V2 found;
    const AERROR look = Find(file.parent, name, &found);
    if (!IsNotFound(look)) return look == AERROR::SUCCESS ? AERROR::ALREADY_EXISTS : look;
  }
  renamed.attr &= ~kAttrMustBeNew;
  renamed.parent = file.parent;
  file = std::move(renamed);
  return AERROR::SUCCESS;
}

AERROR ServerFiles::Delete(const _FS_FILE_V2& file, std::string* message) const {
  const bool is_folder = file.attr & kAttrFolder;
  const auto remove = is_folder ? &IProtocol_V2::DeleteDirectory : &IProtocol_V2::Delete;
  for (BusyPauses pauses;;) {
    _FS_FILE_V2 item = file;
    if (is_folder) item.attr |= kAttrWithContent;
    const AERROR result = CallProtocol(protocol_, message,
                                       [&](char** msg) { return (protocol_.*remove)(&item, msg); });
    if (!MayCallAgain(result)) return result;
    if (!pauses.Wait()) return AERROR::FAILED;
    if (is_folder) continue;
    _FS_FILE_V2 now;
    const AERROR look = LookUp(file.id, kAttrFile, &now);
    if (IsNotFound(look)) return AERROR::SUCCESS;  // The last one has arrived after all.
    if (look != AERROR::SUCCESS) return look;
    if (!IsSame(now, file)) return AERROR::ALREADY_EXISTS;
  }
}

bool ServerFiles::IsSame(const _FS_FILE_V2& found, const _FS_FILE_V2& known) const {
  if (found.size != known.size) return false;
  if (found.mtime == known.mtime || found.mtime.empty() || known.mtime.empty()) return true;
  const time_t saved = RFC3339ToLocalTM(found.mtime), listed = RFC3339ToLocalTM(known.mtime);
  // Old files are listed by the day, and by a clock whose offset is a guess.
  constexpr time_t kRounding = 24 * 3600, kOld = 2 * kRounding;
  const bool may_be_rounded = tells_kinds_ && time(nullptr) - saved > kOld;
  return saved == listed || (may_be_rounded && std::abs(saved - listed) <= kRounding);
}

std::string NameKey(const std::string& name) { return platform::ToLower(unicodeNFC(name)); }

}  // namespace tsbr
