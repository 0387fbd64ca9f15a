// Moving and deleting on services that know neither folders nor renaming: they keep objects under
// flat names, and can only copy and delete one. No object is deleted before its copy is complete.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "common/aerror.h"

struct StoredObject {
  std::string path;     // container, "/" and the name exactly as the service has it
  bool marker = false;  // an empty object that only keeps a folder alive
  std::string version = {};
};

// Each function answers FILE_NOT_FOUND when the service says that the object is missing.
struct ObjectStore {
  // Every object whose path begins with `prefix`, from all pages, in name order.
  std::function<AERROR(const std::string& prefix, std::vector<StoredObject>& objects)> list;
  // SUCCESS only when the copy is complete. A file spares what has its name (ALREADY_EXISTS).
  std::function<AERROR(const StoredObject& source, const std::string& target)> copy;
  // TIMEDOUT when the deletion may still take place. ALREADY_EXISTS when the service finds another
  // version than the one that is named.
  std::function<AERROR(const StoredObject& object)> remove;
  std::function<AERROR(const StoredObject& object)> look_up;
  // The service's checksum of the content; empty when it can't be had.
  std::function<std::string(const std::string& path)> checksum = {};
  // Which every save changes: a move deletes only the version that it has copied.
  std::function<AERROR(const std::string& path, std::string& version)> version = {};
  // Whether the service compares it with the one that `remove` names. Else a look goes before that.
  bool compares_versions = false;
  // Whether a copy is deleted again when its source turns out to be undeletable.
  bool undo_copy = false;
};

// A move onto itself succeeds without a request. TIMEDOUT when the source stays beside its copy, as
// somebody has saved it meanwhile, or may have.
AERROR MoveObject(const ObjectStore& store, StoredObject source, const std::string& target);

// Prefixes end in "/". Both list first and change nothing when that fails; what arrives later
// stays, and what has gone meanwhile is no failure. They stop at the first failure, and markers go
// last, so that what is left still shows as a folder. A move into itself is INVALID_PARAMETER.
AERROR MoveTree(const ObjectStore& store, const std::string& from_prefix,
                const std::string& to_prefix);
// DIR_NOT_EMPTY, and all stays, when an object has a name that no listing shows. Without
// `with_content` also when there is any other than markers: see common/folder_content.h.
AERROR DeleteTree(const ObjectStore& store, const std::string& prefix, bool with_content);

// Whether the steps of a drive's path lead to an object of this name below a folder: to "a//b" and
// "a/./b" none do.
bool IsReachable(std::string_view name, bool marker);
