// Reading and writing the local disk. Functions that give an int answer 0 or an errno.
#pragma once

#include <cstddef>
#include <optional>
#include <string>

namespace platform {

// Writes everything or fails.
[[nodiscard]] int WriteAt(int fd, const void* data, size_t length, long long offset);

// Reads `length` bytes, fewer only at the end of the file. The count, or -1 with errno set.
[[nodiscard]] long long ReadAt(int fd, void* buffer, size_t length, long long offset);

// Gives the range's space back; it reads as zeros afterwards and the file keeps its size.
[[nodiscard]] int PunchHole(int fd, long long offset, long long length);

// Returns once the file's content, or the folder's entries, would survive a power loss.
[[nodiscard]] int FlushToDisk(int fd);
[[nodiscard]] int FlushFile(const std::string& path);
[[nodiscard]] int FlushFolder(const std::string& path);
// Sends these bytes on their way, so that a later flush has less to wait for. That flush tells
// whether they have arrived.
void BeginFlush(int fd, long long offset, long long length);

// Makes `target`, which must not exist, share the blocks of `source`. Never copies: where the disk
// can't do it (ext4) this fails and leaves no target.
[[nodiscard]] int CloneFile(const std::string& source, const std::string& target);

// Renames, but answers EEXIST rather than replace anything.
[[nodiscard]] int RenameWithoutReplacing(const std::string& from, const std::string& to);

// Whether files in the folder, in which this user may write, can have a second name. FAT and exFAT
// have none.
bool HasHardLinks(const std::string& folder);

// Whether a program has the file open. False also where the disk can't tell.
bool IsOpenSomewhere(const std::string& path);

struct DiskSpace {
  unsigned long long total = 0;
  unsigned long long available = 0;  // To a user without privileges.
};
std::optional<DiskSpace> GetDiskSpace(const std::string& path);

// From now on this module sees that many free bytes on every disk: WriteAt uses them up and then
// answers ENOSPC, PunchHole gives them back. std::nullopt ends the pretence.
void SetFreeSpaceForTest(std::optional<long long> bytes);

}  // namespace platform
