#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

enum class Durability { kSurvivesProcess, kSurvivesPowerLoss };

// Writes beside `path` and renames: a reader sees the old content or the new, never a part.
// After a failure errno tells why.
[[nodiscard]] bool ReplaceFile(const std::string& path, std::string_view content, mode_t mode,
                               Durability durability = Durability::kSurvivesPowerLoss);
