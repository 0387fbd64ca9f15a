#pragma once

#define FUSE_USE_VERSION 29
#include <fuse.h>

#include "standins/fskit/control_slots.h"
#include "standins/fskit/folder_drive.h"

namespace tsfsext {

// What libfuse must be given as its user data.
struct Volume {
  explicit Volume(const JsonObject& config) : drive(config) {}

  FolderDrive drive;
  ControlSlots slots{drive};
};

// Every request goes straight to the folder, so nothing is lost when the process ends.
fuse_operations FolderOperations();

}  // namespace tsfsext
