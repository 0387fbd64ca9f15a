#include "connectors/common/tree_move.h"

#include <algorithm>

#include "common/http/host_call.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/common/refusals.h"
#include "connectors/common/replaced_version.h"

namespace {

AERROR EnsureRemoved(const ObjectStore& store, const StoredObject& object) {
  const AERROR result = store.remove(object);
  return result == AERROR::FILE_NOT_FOUND ? AERROR::SUCCESS : result;
}

// The source of a finished copy could not be deleted.
AERROR SettleCopy(const ObjectStore& store, const StoredObject& source, const std::string& target,
                  AERROR failure) {
  const ExplainRefusals quiet(nullptr);  // What is done here must not hide why that was refused.
  TS_LOG(ERROR, kLogProtocol, "Move source delete failed [%s]", source.path.c_str());
  const AERROR state = [&] {
    const HostCall::FreshLook no_pause;  // The removal has had its own.
    return store.look_up(source);
  }();
  if (state == AERROR::FILE_NOT_FOUND) return AERROR::SUCCESS;  // only the answer was lost
  if (state != AERROR::SUCCESS || failure == AERROR::TIMEDOUT) {
    TS_LOG(ERROR, kLogProtocol, "Move source state unknown, keeping copy [%s] source [%s]",
           target.c_str(), source.path.c_str());
  } else if (store.undo_copy && EnsureRemoved(store, {target, source.marker}) != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "Move rollback failed, copy remains [%s]", target.c_str());
  }
  return failure;
}

bool HoldTheSame(const ObjectStore& store, const std::string& one, const std::string& other) {
  const std::string checksum = store.checksum ? store.checksum(one) : "";
  return !checksum.empty() && checksum == store.checksum(other);
}

// Somebody may save the source while it is copied, or while a busy service has us wait.
AERROR RemoveCopied(const ObjectStore& store, const StoredObject& source) {
  ReplacedVersion::Look look;
  if (store.version && !store.compares_versions)
    look = [&](std::string& version) { return store.version(source.path, version); };
  ReplacedVersion copied(look, source.version);
  const AERROR result = copied.Replace([&] { return EnsureRemoved(store, source); });
  return result == AERROR::ALREADY_EXISTS ? AERROR::TIMEDOUT : result;
}

// Deepest first.
AERROR RemoveMarkers(const ObjectStore& store, std::vector<StoredObject> objects) {
  std::erase_if(objects, [](const StoredObject& object) { return !object.marker; });
  std::ranges::stable_sort(objects, std::greater(), [](const StoredObject& marker) {
    return std::ranges::count(marker.path, '/');
  });
  for (const StoredObject& marker : objects) {
    if (const AERROR result = EnsureRemoved(store, marker); result != AERROR::SUCCESS) {
      return result;
    }
  }
  return AERROR::SUCCESS;
}

// Calls `act` for every object below `prefix`, then removes the markers.
AERROR EmptyTree(const ObjectStore& store, const std::string& prefix,
                 const std::function<AERROR(const StoredObject&)>& act) {
  if (!prefix.ends_with('/')) return AERROR::INVALID_PARAMETER;  // it would take "ab" for "a"
  std::vector<StoredObject> objects;
  if (const AERROR result = store.list(prefix, objects); result != AERROR::SUCCESS) return result;
  std::erase_if(objects,
                [&](const StoredObject& object) { return !object.path.starts_with(prefix); });
  for (const StoredObject& object : objects) {
    if (const AERROR result = act(object); result != AERROR::SUCCESS) return result;
  }
  return RemoveMarkers(store, std::move(objects));
}

}  // namespace

AERROR MoveObject(const ObjectStore& store, StoredObject source, const std::string& target) {
  if (source.path == target) return AERROR::SUCCESS;
  const AERROR found = store.version ? store.version(source.path, source.version) : AERROR::SUCCESS;
  if (found != AERROR::SUCCESS) return found;
  const AERROR copied = store.copy(source, target);
  // What has the name is our own copy if the answer to an earlier attempt was lost.
  const bool is_copied = copied == AERROR::SUCCESS || (copied == AERROR::ALREADY_EXISTS &&
                                                       HoldTheSame(store, source.path, target));
  if (!is_copied) return copied;
  const AERROR removed = RemoveCopied(store, source);
  // Where it isn't certain whose the copy is, it stays.
  if (removed == AERROR::SUCCESS || copied != AERROR::SUCCESS) return removed;
  return SettleCopy(store, source, target, removed);
}

AERROR MoveTree(const ObjectStore& store, const std::string& from_prefix,
                const std::string& to_prefix) {
  if (from_prefix == to_prefix) return AERROR::SUCCESS;
  if (to_prefix.starts_with(from_prefix)) return AERROR::INVALID_PARAMETER;
  return EmptyTree(store, from_prefix, [&](const StoredObject& object) {
    const std::string target = to_prefix + object.path.substr(from_prefix.size());
    const auto move = [&] {
      return object.marker ? store.copy(object, target) : MoveObject(store, object, target);
    };
    AERROR result = move();
    // Among so many requests one may well lose its line, and the folder would stay in two halves.
    // What has been done by then is recognised.
    if (result == AERROR::FAILED || result == AERROR::TIMEDOUT) result = move();
    if (result != AERROR::FILE_NOT_FOUND) return result;
    // "Not found" may as well mean the target's container.
    return store.look_up(object) == AERROR::FILE_NOT_FOUND ? AERROR::SUCCESS : AERROR::FAILED;
  });
}

// Whoever empties a folder and then deletes it has never seen the hidden ones.
AERROR DeleteTree(const ObjectStore& store, const std::string& prefix, bool with_content) {
  ObjectStore checked = store;
  checked.list = [&](const std::string& listed, std::vector<StoredObject>& objects) {
    const AERROR result = store.list(listed, objects);
    const bool stays = std::ranges::any_of(objects, [&](const StoredObject& object) {
      if (!object.path.starts_with(prefix)) return false;
      const std::string_view name = std::string_view(object.path).substr(prefix.size());
      return (!with_content && !object.marker) || !IsReachable(name, object.marker);
    });
    return result == AERROR::SUCCESS && stays ? AERROR::DIR_NOT_EMPTY : result;
  };
  return EmptyTree(checked, prefix, [&](const StoredObject& object) {
    return object.marker ? AERROR::SUCCESS : EnsureRemoved(store, object);
  });
}

bool IsReachable(std::string_view name, bool marker) {
  if (marker && name.ends_with('/')) name.remove_suffix(1);
  if (marker && name.empty()) return true;  // the folder's own
  return std::ranges::all_of(tokenize(name, '/'), IsPlainName);
}
