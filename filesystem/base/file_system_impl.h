// The path operations that the export service calls for the kernel.
#pragma once

#include <sys/stat.h>
#include <sys/statvfs.h>

#include <ctime>
#include <functional>
#include <string>

#include "filesystem/base/file_system_internal.h"
#include "platform/clock.h"

// The times that UtimeNs sets, in seconds since 1970; 0 leaves one as it is.
struct FileTimes {
  time_t access = 0;
  time_t modification = 0;
  time_t creation = 0;
};

// Each answers 0, a byte count or a negative errno, and may run on any number of threads at once.
// Paths are the caller's, in any case; `flags` are platform::OpenFlag bits; `process` is the
// lower-cased name of the program that asks. Handle ids start at 1.
struct IFileSystemImpl : IFileSystemInternal {
  using Handle = unsigned long long;

  virtual int Create(const char* path, unsigned short mode, int flags, Handle& handle,
                     const std::string& process) = 0;
  virtual int MakeNode(const char* path, unsigned short mode, int device,
                       const std::string& process) = 0;
  virtual int MakeDir(const char* path, unsigned short mode, const std::string& process) = 0;
  // `disposition` and `office_flag` only go on to the Office rules.
  virtual int Open(const char* path, int flags, unsigned long disposition, Handle& handle,
                   const std::string& process, bool office_flag) = 0;
  virtual int OpenDir(const char* path, const std::string& process) = 0;
  virtual int ReleaseDir(const char* path, const std::string& process) = 0;
  // Clears `handle`. The release of a file's last write handle starts its upload.
  virtual int Release(Handle& handle, const std::string& process) = 0;
  virtual int GetAttr(const char* path, struct stat* out, const std::string& process) = 0;
  virtual int GetAttrByHandle(Handle handle, struct stat* out, const std::string& process) = 0;
  // The same without waiting for the look-up that an open has started; `confirmed` is false while
  // that runs.
  virtual int PeekAttr(Handle handle, struct stat* out, bool* confirmed) = 0;
  // The entries with "." and "..". Only for the kernel does the root have a "..".
  virtual int ReadDir(void* buffer, const char* path, const std::string& process,
                      DirFiller filler) = 0;
  virtual int ReadDirFuse(void* buffer, const char* path, const std::string& process,
                          DirFiller filler) = 0;
  // Entries as the rows of an index database, which no drive has: NOT_SUPPORTED.
  using RowCallback = std::function<int(void* context, int columns, char** values, char** names)>;
  virtual int ReadDir(const char* path, const std::string& process, RowCallback callback) = 0;
  virtual int Ftruncate(Handle handle, long long size, bool by_name,
                        const std::string& process) = 0;
  // By `handle`, or by `path` when that is 0.
  virtual int UtimeNs(const char* path, const FileTimes& times, Handle handle,
                      const std::string& process) = 0;
  virtual int Access(const char* path, int mask, const std::string& process) = 0;
  virtual int Unlink(const char* path, const std::string& process) = 0;
  virtual int RemoveDir(const char* path, const std::string& process) = 0;
  virtual int Rename(const char* from, const char* to, const std::string& process) = 0;
  // Instead of a delete, or a rename onto `path`: somebody has saved that since the program looked.
  virtual int RefuseUnseen(const char* path, bool is_rename, const std::string& process) = 0;
  // Gives all that was asked for inside the file's size, or an error.
  virtual int Read(Handle handle, char* buffer, unsigned long size, long long offset,
                   const std::string& process) = 0;
  // With `appends` the data goes to the file's end. The handle's flags don't tell that: programs
  // change the mode later, and mapped pages are written back through any handle of the file.
  virtual int Write(Handle handle, const char* data, unsigned long size, long long offset,
                    bool appends, const std::string& process) = 0;
  virtual int ChangeMode(const char* path, unsigned short mode, const std::string& process) = 0;
  virtual int ChangeOwner(const char* path, unsigned int user, unsigned int group,
                          const std::string& process) = 0;
  virtual int StatFs(const char* path, struct statvfs* out, const std::string& process) = 0;
  // A program closes a descriptor: from now on its content outlives this process.
  virtual int Flush(Handle handle, const std::string& process) = 0;
  // A program syncs one: its content outlives a power cut too.
  virtual int Sync(Handle handle, const std::string& process) = 0;

  // Whether a program that has waited since then is to wait no longer, as the server is silent.
  virtual bool IsSilent(platform::AwakeClock::time_point since) = 0;

  // The volume has gone and no request runs: closes the handles whose release never came.
  virtual void ReleaseLeftHandles() = 0;
  // Lets uploads finish or keeps their files, stops the workers and clears the trees.
  virtual void Finalize() = 0;
  // Lets go of the connectors, after the task queues have stopped.
  virtual void Destroy() = 0;

 protected:
  ~IFileSystemImpl() = default;
};
