#include "filesystem/item/file_handles.h"

#include <algorithm>

#include "common/log.h"
#include "filesystem/item/open_lookup.h"
#include "platform/open_flags.h"

namespace {

std::atomic<unsigned long long> g_last_ino = 0;

const _FS_HANDLE* AddressOf(const std::shared_ptr<_FS_HANDLE_EXT>& handle) { return handle.get(); }

}  // namespace

FileHandles::FileHandles() : ino_(++g_last_ino) {}

std::shared_ptr<_FS_HANDLE_EXT> FileHandles::OpenHandle(_FS_HANDLE::Kind kind,
                                                        std::shared_ptr<FileOperation> node,
                                                        std::string process,
                                                        std::shared_ptr<OpenLookup> lookup) {
  auto handle = NewHandle();
  handle->kind = kind;
  handle->node = std::move(node);
  handle->process = std::move(process);
  handle->lookup = std::move(lookup);
  if (kind == _FS_HANDLE::kWrite) {
    const long long count = ++write_count_;
    TS_LOG(DEBUG, kLogFileSystem, "OpenHandleWrite: %s, write_count %lld", BuildPath('/').c_str(),
           count);
  }
  Table& table = table_.Get();
  std::lock_guard lock(table.lock);
  table.handles.push_back(handle);
  return handle;
}

std::shared_ptr<_FS_HANDLE_EXT> FileHandles::GetHandle(const _FS_HANDLE* handle) const {
  Table& table = table_.Get();
  std::lock_guard lock(table.lock);
  const auto found = std::ranges::find(table.handles, handle, AddressOf);
  return found == table.handles.end() ? nullptr : *found;
}

void FileHandles::CloseHandle(const _FS_HANDLE* handle) {
  Table& table = table_.Get();
  std::unique_lock lock(table.lock);
  const auto found = std::ranges::find(table.handles, handle, AddressOf);
  if (found == table.handles.end()) return;
  const std::shared_ptr<_FS_HANDLE_EXT> closed = std::move(*found);
  table.handles.erase(found);
  lock.unlock();

  closed->SetClose();
  const void* const address = handle;
  if (closed->kind == _FS_HANDLE::kWrite) {
    const long long count = --write_count_;
    TS_LOG(DEBUG, kLogFileSystem, "%s: %p, %s, write_count %lld", __func__, address,
           BuildPath('/').c_str(), count);
  } else {
    TS_LOG(DEBUG, kLogFileSystem, "%s: %p, %s", __func__, address, BuildPath('/').c_str());
  }
}

void FileHandles::CloseAllHandles() {
  if (!table_.Find()) return;
  Table& table = table_.Get();
  std::unique_lock lock(table.lock);
  const auto handles = table.handles;
  lock.unlock();
  for (const auto& handle : handles) CloseHandle(handle.get());
}

void FileHandles::OutdateHandles(bool content_seen) {
  constexpr int kOnlyAppends = platform::kOpenWriteOnly | platform::kOpenAppend;
  Table& table = table_.Get();
  std::lock_guard lock(table.lock);
  for (const auto& handle : table.handles) {
    const bool waits = handle->lookup && handle->lookup->IsPending(OpenLookup::kPatience);
    if (waits && !handle->has_read) continue;
    if (!content_seen && (handle->open_flags & kOnlyAppends) == kOnlyAppends) continue;
    handle->stale = true;
    // The kernel then gives later opens a size and pages of their own, out of this handle's reach.
    ino_ = ++g_last_ino;
  }
}

bool FileHandles::HasMissedVersion(const _FS_HANDLE_EXT& handle) const {
  Table& table = table_.Get();
  std::lock_guard lock(table.lock);
  bool is_stale = false;
  for (const auto& other : table.handles) {
    const bool writes = other->kind == _FS_HANDLE::kWrite && other.get() != &handle;
    if (writes && other->process == handle.process) is_stale = other->stale;
  }
  return is_stale;
}

bool FileHandles::HasHandles() const {
  Table& table = table_.Get();
  std::lock_guard lock(table.lock);
  return !table.handles.empty();
}

bool FileHandles::HasAnyOpened() {
  if (!table_.Find()) return false;
  Table& table = table_.Get();
  std::lock_guard lock(table.lock);
  return std::ranges::any_of(table.handles, [](const auto& handle) { return handle->IsOpened(); });
}
