// Listing, looking up, renaming, moving, making and deleting items.
#include "common/crypto.h"
#include "common/folder_content.h"
#include "common/log.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "common/text.h"
#include "connectors/mega/mega.h"

namespace MEGANZ {
namespace {

constexpr int kDefaultOrder = 1;

void FillData(mega::MegaNode& node, std::string path, _FS_FILE_V2* record) {
  record->id = std::move(path);
  record->name = OrEmpty(node.getName());
  record->attr = node.isFile() ? kAttrFile : kAttrFolder;
  record->size = node.isFile() ? node.getSize() : 0;
  record->ctime = TimeToRFC3339(node.getCreationTime());
  const auto modified = node.getModificationTime();
  record->atime = record->mtime = modified != 0 ? TimeToRFC3339(modified) : record->ctime;
}

void LogMove(const char* operation, const char* id, const char* folder, const _FS_FILE_V2& record) {
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], target [%s], filename [%s]", operation, id, folder,
         record.name.c_str());
}

}  // namespace

AERROR MEGA::GetFileList(const char* id, IFileList* sink, char** /*msg*/) {
  if (!client_ || !id || !sink) return AERROR::INVALID_PARAMETER;
  if (const AERROR ended = CheckSession()) return ended;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);
  const Node folder = Find(id);
  if (!folder || folder->isFile()) {
    TS_LOG(ERROR, kLogProtocol, "There is no such a folder or it's a file. %s", id);
    return AERROR::FAILED;
  }
  const std::unique_ptr<mega::MegaNodeList> children(
      client_->getChildren(folder.get(), kDefaultOrder));
  if (!children) return AERROR::FAILED;
  for (int index = 0; index < children->size(); ++index) {
    mega::MegaNode& child = *children->get(index);
    // The path made of a name such as ".." would be another item's.
    const std::string name = OrEmpty(child.getName());
    if (!IsPlainName(name)) continue;
    _FS_FILE_V2 record;
    FillData(child, JoinPath(id, name), &record);
    sink->AddFile(&record);
  }
  return AERROR::SUCCESS;
}

AERROR MEGA::GetFileInfo(const char* id, _FS_FILE_V2* out, char** /*msg*/) {
  if (!client_ || !id || !out) return AERROR::INVALID_PARAMETER;
  if (const AERROR ended = CheckSession()) return ended;
  TS_LOG(DEBUG, kLogProtocol, "%s id: [%s]", __func__, id);
  const Node node = Find(id, out->attr);
  if (!node) {
    TS_LOG(ERROR, kLogProtocol, "There is no such a file. %s", id);
    return AERROR::FILE_NOT_FOUND;
  }
  FillData(*node, id, out);
  return AERROR::SUCCESS;
}

AERROR MEGA::Refill(const std::string& path, _FS_FILE_V2* record) {
  return GetFileInfo(path.c_str(), record, nullptr) == AERROR::SUCCESS ? AERROR::SUCCESS
                                                                       : AERROR::FAILED;
}

// Step by step: the SDK's own look-up takes "\\" in a path for an escape, and ends it at ":".
MEGA::Node MEGA::Find(const std::string& path, unsigned attr) {
  Node node(client_->getRootNode());
  for (const std::string& name : tokenize(path, '/')) {
    if (node && !name.empty()) node.reset(client_->getChildNode(node.get(), name.c_str()));
  }
  const unsigned wanted = attr & (kAttrFile | kAttrFolder);
  if (!node || wanted == 0 || (wanted & (node->isFile() ? kAttrFile : kAttrFolder))) return node;
  return node->isFile() ? nullptr : FindFile(path);
}

MEGA::Node MEGA::FindFile(const std::string& path) {
  const Node folder = Find(ParentPath(path));
  const std::unique_ptr<mega::MegaNodeList> children(
      folder ? client_->getChildren(folder.get(), kDefaultOrder) : nullptr);
  for (int index = 0; children && index < children->size(); ++index) {
    mega::MegaNode& child = *children->get(index);
    if (child.isFile() && get_file_name(path) == OrEmpty(child.getName()))
      return Node(child.copy());
  }
  return nullptr;
}

MEGA::Node MEGA::FindSource(const std::string& path, unsigned attr) {
  Node node = Find(path, attr);
  if (!node) TS_LOG(ERROR, kLogProtocol, "Source not found. %s", path.c_str());
  return node;
}

bool MEGA::IsFree(const std::string& destination) {
  if (!Find(destination)) return true;
  TS_LOG(ERROR, kLogProtocol, "The destination is an existing entry. %s", destination.c_str());
  return false;
}

// Gives the node the last name of `to`; it stays in its folder.
AERROR MEGA::RenameNode(mega::MegaNode& node, const std::string& from, const std::string& to) {
  const std::string name = get_file_name(to);
  if (name == get_file_name(from)) return AERROR::SUCCESS;
  const AERROR result = Ask([&](auto* done) { client_->renameNode(&node, name.c_str(), done); });
  if (result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "Error renaming file/folder from %s to %s", from.c_str(),
           to.c_str());
    return result;
  }
  TS_LOG(DEBUG, kLogProtocol, "Renamed file/folder from %s to %s", from.c_str(), to.c_str());
  return result;
}

AERROR MEGA::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** /*msg*/) {
  if (!client_ || !id || !folder || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR ended = CheckSession()) return ended;
  LogMove(__func__, id, folder, *record);
  const std::string target = JoinPath(folder, record->name);
  const Node node = FindSource(id, record->attr);
  if (!node) return AERROR::PATH_NOT_FOUND;
  if (!IsFree(target)) return AERROR::ACCESS_DENIED;
  const AERROR renamed = RenameNode(*node, id, target);
  return renamed == AERROR::SUCCESS ? Refill(target, record) : renamed;
}

// Moving and renaming are two steps. Between them the item needs a name that is free on both sides.
std::string MEGA::TravellingName(const std::string& from, const std::string& to) {
  const std::string old_name = get_file_name(from), new_name = get_file_name(to);
  if (!Find(JoinPath(ParentPath(to), old_name))) return old_name;
  if (!Find(JoinPath(ParentPath(from), new_name))) return new_name;
  return new_name + '.' + NewUUID();
}

AERROR MEGA::Move(const char* id, const char* folder, _FS_FILE_V2* record, char** /*msg*/) {
  if (!client_ || !id || !folder || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR ended = CheckSession()) return ended;
  LogMove(__func__, id, folder, *record);
  const std::string source = id, target = JoinPath(folder, record->name);
  const Node node = FindSource(source, record->attr);
  if (!node) return AERROR::PATH_NOT_FOUND;
  const Node parent = Find(folder);
  if (!parent) {
    TS_LOG(ERROR, kLogProtocol, "Destination folder not found. %s", folder);
    return AERROR::PATH_NOT_FOUND;
  }
  if (source == target) return Refill(target, record);
  if (!IsFree(target)) return AERROR::ACCESS_DENIED;

  const std::string name = TravellingName(source, target);
  const std::string leaving = JoinPath(ParentPath(source), name), arrived = JoinPath(folder, name);
  AERROR result = RenameNode(*node, source, leaving);
  if (result != AERROR::SUCCESS) return result;
  result = Ask([&](auto* done) { client_->moveNode(node.get(), parent.get(), done); });
  if (result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "Error moving file/folder from %s to %s.", source.c_str(), folder);
    return RenameNode(*node, leaving, source) == AERROR::SUCCESS ? result : AERROR::FAILED;
  }
  TS_LOG(DEBUG, kLogProtocol, "Moved file/folder from %s to %s", source.c_str(), folder);
  result = RenameNode(*node, arrived, target);
  return result == AERROR::SUCCESS ? Refill(target, record) : result;
}

AERROR MEGA::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** /*msg*/) {
  if (!client_ || !parent || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR ended = CheckSession()) return ended;
  const char* const name = record->name.c_str();
  TS_LOG(DEBUG, kLogProtocol, "%s filename [%s]", __func__, name);
  const std::string path = JoinPath(parent, name);
  if (!IsFree(path)) return AERROR::ALREADY_EXISTS;
  const Node folder = Find(parent);
  const AERROR result =
      folder ? Ask([&](auto* done) { client_->createFolder(name, folder.get(), done); })
             : AERROR::FAILED;
  if (result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "Error creating folder %s", name);
    return result;
  }
  TS_LOG(DEBUG, kLogProtocol, "Created file %s", name);
  return Refill(path, record);
}

AERROR MEGA::Delete(_FS_FILE_V2* record, char** /*msg*/) {
  if (!client_ || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR ended = CheckSession()) return ended;
  const char* const path = record->id.c_str();
  TS_LOG(DEBUG, kLogProtocol, "%s filename [%s]", __func__, record->name.c_str());
  const Node node = FindSource(path, record->attr);
  if (!node) return AERROR::FAILED;
  // Some names show in no listing.
  const std::unique_ptr<mega::MegaNodeList> children(
      node->isFile() || GoesWithContent(*record) ? nullptr
                                                 : client_->getChildren(node.get(), kDefaultOrder));
  if (children && children->size() > 0) return AERROR::DIR_NOT_EMPTY;
  const AERROR result = Ask([&](auto* done) { client_->remove(node.get(), done); });
  if (result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "Error deleting file %s", path);
    return result;
  }
  TS_LOG(DEBUG, kLogProtocol, "Deleted file %s", path);
  return AERROR::SUCCESS;
}

}  // namespace MEGANZ
