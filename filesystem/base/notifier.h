// How the tree tells the kernel that something changed behind its back.
#pragma once

#include <string>

#include "common/aerror.h"

enum NOTIFYEVENT : int {
  NE_RENAMEITEM = 0x1,
  NE_CREATE = 0x2,
  NE_DELETE = 0x4,
  NE_MKDIR = 0x8,
  NE_RMDIR = 0x10,
  NE_DRIVE_REMOVE = 0x80,
  NE_DRIVE_ADD = 0x100,
  NE_UPDATEDIR = 0x1000,
  NE_UPDATEITEM = 0x2000,  // Size or times changed.
  NE_RENAMEFOLDER = 0x20000,
  NE_FREESPACE = 0x40000,
  // The file's bytes are no longer those that programs read or wrote through this node: its cached
  // content was discarded. The kernel keeps a file's pages, also from one open to the next, until
  // it hears this.
  NE_UPDATECONTENT = 0x80000,
};

struct INotifier {
  // `path` is a node's BuildPath('/'). Never waits and never calls back: any lock may be held.
  virtual AERROR ChangeNotify(NOTIFYEVENT event, std::string path) = 0;
  virtual ~INotifier() = default;
};
