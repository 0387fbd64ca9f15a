// Whole files and folders on the local disk. After a failure errno tells why.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>

// Creates the folder and its missing parents. True also when it is there already.
[[nodiscard]] bool CreateDirectoryRecursively(const std::string& path, mode_t mode = 0755);

std::optional<std::string> ReadWholeFile(const std::string& path);

enum class Durability { kSurvivesProcess, kSurvivesPowerLoss };

// Writes beside `path` and renames: a reader sees the old content or the new, never a part.
[[nodiscard]] bool ReplaceFile(const std::string& path, std::string_view content, mode_t mode,
                               Durability durability = Durability::kSurvivesPowerLoss);
