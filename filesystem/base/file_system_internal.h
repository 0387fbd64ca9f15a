// What a node may ask of the file system that it belongs to.
#pragma once

#include <sys/stat.h>

#include <memory>
#include <optional>
#include <string>

#include "filesystem/file_system_api.h"
#include "platform/clock.h"

class FileOperation;

// Paths are a node's BuildPath('/'). Every operation may be called from any thread.
struct IFileSystemInternal : IFileSystem_V2 {
  // Has a worker run the node's jobs; `from` names the caller in the log. Hold no lock of a node.
  virtual void QueueFile(std::shared_ptr<FileOperation> node, const char* from) = 0;
  virtual std::string GetMountPoint() = 0;
  virtual std::string GetVolumeLabel() = 0;

  // Forget that the path, or anything below it, was found missing.
  virtual void InvalidateNegativeCacheExact(const char* path) = 0;
  virtual void InvalidateNegativeCacheChildren(const char* path) = 0;

  // Whether a worker runs the jobs of another node with this path. Hold no lock of a node.
  virtual bool IsPathInWork(const std::string& path, const FileOperation* except) = 0;

  // Whether files wait for a worker.
  virtual bool HasWaitingFiles() = 0;

  virtual void SetForcedUnmount(bool on) = 0;
  // Whether a forced unmount came within two seconds after that write, or before it.
  // `last_write_ms` counts milliseconds of std::chrono::steady_clock.
  virtual bool IsWriteCutByForcedUnmount(long long last_write_ms) = 0;

  // The colleague who has locked the file.
  virtual std::optional<std::string> FindOtherLockHolder(const std::string& path) = 0;

  // The server has taken more of an upload.
  virtual void NoteUploadMoves() = 0;
  // True once the unmount has stopped waiting for uploads: waits without a limit must end.
  virtual bool IsGoingAway() = 0;

 protected:
  ~IFileSystemInternal() = default;
};

// Takes one entry of a folder; an answer other than 0 means "stop".
using DirFiller = int (*)(void* buffer, const char* name, const struct stat* attributes,
                          long long offset);
