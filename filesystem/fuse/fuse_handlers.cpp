// Each request of the kernel becomes a call of the file system, with the name of who asks.
#include <cerrno>
#include <exception>

#include "common/log.h"
#include "filesystem/base/file_system_impl.h"
#include "filesystem/fuse/export_service_fuse.h"
#include "platform/open_flags.h"

namespace {

using platform::tsfuse::DirEntry;
using Process = const std::string&;

// Nothing that is thrown reaches the FUSE library.
template <class Operation>
int Serve(const char* handler, Operation operation) {
  try {
    return operation(platform::tsfuse::RequestingProcess());
  } catch (const std::exception& error) {
    TS_LOG(CRITICAL, kLogFileSystem, "%s exception : %s", handler, error.what());
  } catch (AERROR code) {
    TS_LOG(CRITICAL, kLogFileSystem, "%s exception : AERROR %x", handler, code);
  } catch (...) {
    TS_LOG(CRITICAL, kLogFileSystem, "%s exception", handler);
  }
  return -EIO;
}

// To the file system a backslash separates names, to the kernel it is a letter: `rm 'a\b'` must not
// delete a/b. So there is no such name, and none can be made.
bool HasBackslash(const std::string& path) { return path.find('\\') != path.npos; }

template <class Operation>
int ServeName(const char* handler, const std::string& path, Operation operation) {
  return HasBackslash(path) ? -ENOENT : Serve(handler, operation);
}

template <class Operation>
int ServeNewName(const char* handler, const std::string& path, Operation operation) {
  return HasBackslash(path) ? -EINVAL : Serve(handler, operation);
}

int CollectEntry(void* entries, const char* name, const struct stat* attributes, long long) {
  static_cast<std::vector<DirEntry>*>(entries)->push_back({name, *attributes});
  return 0;
}

}  // namespace

int ExportServiceFUSE::GetAttr(const Target& file, struct stat* out) {
  return ServeName("FUSE_getattr", file.path, [&](Process process) {
    // The handle may be another program's, and just being released.
    if (file.handle != 0 && file_system_->GetAttrByHandle(file.handle, out, process) == 0) return 0;
    return file.path.empty() ? -ENOENT : file_system_->GetAttr(file.path.c_str(), out, process);
  });
}

int ExportServiceFUSE::ChangeMode(const Target& file, mode_t mode) {
  if (file.path.empty()) return 0;
  return ServeName("FUSE_chmod", file.path, [&](Process process) {
    return file_system_->ChangeMode(file.path.c_str(), mode, process);
  });
}

int ExportServiceFUSE::ChangeOwner(const Target& file, uid_t user, gid_t group) {
  return ServeName("FUSE_chown", file.path, [&](Process process) {
    return file_system_->ChangeOwner(file.path.c_str(), user, group, process);
  });
}

int ExportServiceFUSE::Truncate(const Target& file, long long size) {
  return ServeName("FUSE_truncate", file.path, [&](Process process) {
    if (file.handle != 0) return file_system_->Ftruncate(file.handle, size, false, process);

    Handle handle = 0;
    int result =
        file_system_->Open(file.path.c_str(), platform::kOpenWriteOnly, 0, handle, process, true);
    if (result != 0) return result;
    result = file_system_->Ftruncate(handle, size, true, process);
    const int released = file_system_->Release(handle, process);
    return result != 0 ? result : released;
  });
}

int ExportServiceFUSE::SetTimes(const Target& file, time_t access, time_t modification) {
  return ServeName("FUSE_utimens", file.path, [&](Process process) {
    return file_system_->UtimeNs(file.path.c_str(), {access, modification},
                                 file.path.empty() ? file.handle : 0, process);
  });
}

int ExportServiceFUSE::MakeNode(const std::string& path, mode_t mode, dev_t device) {
  return ServeNewName("FUSE_mknod", path, [&](Process process) {
    return file_system_->MakeNode(path.c_str(), mode, device, process);
  });
}

int ExportServiceFUSE::MakeDir(const std::string& path, mode_t mode) {
  return ServeNewName("FUSE_mkdir", path, [&](Process process) {
    return file_system_->MakeDir(path.c_str(), mode, process);
  });
}

int ExportServiceFUSE::Unlink(const std::string& path) {
  return ServeName("FUSE_unlink", path,
                   [&](Process process) { return file_system_->Unlink(path.c_str(), process); });
}

int ExportServiceFUSE::RemoveDir(const std::string& path) {
  return ServeName("FUSE_rmdir", path,
                   [&](Process process) { return file_system_->RemoveDir(path.c_str(), process); });
}

int ExportServiceFUSE::Rename(const std::string& from, const std::string& to) {
  if (HasBackslash(from)) return -ENOENT;
  return ServeNewName("FUSE_rename", to, [&](Process process) {
    return file_system_->Rename(from.c_str(), to.c_str(), process);
  });
}

int ExportServiceFUSE::Describe(OpenedFile* file) {
  return file_system_->PeekAttr(file->handle, &file->attributes, &file->confirmed);
}

int ExportServiceFUSE::RefuseUnseen(const std::string& path, bool is_rename) {
  return Serve(__func__, [&](Process process) {
    return file_system_->RefuseUnseen(path.c_str(), is_rename, process);
  });
}

int ExportServiceFUSE::Create(const std::string& path, mode_t mode, int flags, OpenedFile* out) {
  return ServeNewName("FUSE_create", path, [&](Process process) {
    const int result = file_system_->Create(path.c_str(), mode, flags, out->handle, process);
    return result != 0 ? result : Describe(out);
  });
}

int ExportServiceFUSE::Open(const std::string& path, int flags, OpenedFile* out) {
  return ServeName("FUSE_open", path, [&](Process process) {
    const int result = file_system_->Open(path.c_str(), flags, 0, out->handle, process, true);
    return result != 0 ? result : Describe(out);
  });
}

int ExportServiceFUSE::Read(Handle file, char* buffer, size_t size, long long offset) {
  return Serve("FUSE_read", [&](Process process) {
    return file_system_->Read(file, buffer, size, offset, process);
  });
}

int ExportServiceFUSE::Write(Handle file, const char* data, size_t size, long long offset,
                             bool appends) {
  return Serve("FUSE_write", [&](Process process) {
    return file_system_->Write(file, data, size, offset, appends, process);
  });
}

int ExportServiceFUSE::Flush(Handle file) {
  return Serve("FUSE_flush", [&](Process process) { return file_system_->Flush(file, process); });
}

int ExportServiceFUSE::Sync(Handle file) {
  return Serve("FUSE_fsync", [&](Process process) { return file_system_->Sync(file, process); });
}

int ExportServiceFUSE::Release(Handle file) {
  return Serve("FUSE_release",
               [&](Process process) { return file_system_->Release(file, process); });
}

int ExportServiceFUSE::OpenDir(const std::string& path) {
  return ServeName("FUSE_opendir", path,
                   [&](Process process) { return file_system_->OpenDir(path.c_str(), process); });
}

int ExportServiceFUSE::ReadDir(const std::string& path, std::vector<DirEntry>* out) {
  return ServeName("FUSE_readdir", path, [&](Process process) {
    return file_system_->ReadDirFuse(out, path.c_str(), process, CollectEntry);
  });
}

int ExportServiceFUSE::ReleaseDir(const std::string& path) {
  return Serve("FUSE_releasedir",
               [&](Process process) { return file_system_->ReleaseDir(path.c_str(), process); });
}

int ExportServiceFUSE::StatFs(struct statvfs* out) {
  return Serve("FUSE_statfs",
               [&](Process process) { return file_system_->StatFs("/", out, process); });
}

bool ExportServiceFUSE::IsSilent(platform::AwakeClock::time_point since) {
  return file_system_->IsSilent(since);
}
