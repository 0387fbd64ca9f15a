// Ini files. Sections and keys count without regard to case; blanks around them and around values
// are dropped; lines that begin with ";" or "#" are comments. Every call reads the file anew.
#pragma once

#include <optional>
#include <string>

#include "platform/replace_file.h"

// Nothing when the file, the section or the key is missing.
std::optional<std::string> ReadProfileValue(const std::string& section, const std::string& key,
                                            const std::string& path);

// Copies the value, or else `fallback`, with its terminating zero; a value is cut to fit. Returns
// the number of characters placed.
int GetPrivateProfileString(const char* section, const char* key, const char* fallback,
                            char* buffer, int capacity, const std::string& path);

// `fallback` only for a missing value; one that is no number gives 0.
int GetPrivateProfileInt(const char* section, const char* key, int fallback,
                         const std::string& path);

// Sets one value and keeps the rest of the file, which is replaced in one step. On failure errno
// tells why.
[[nodiscard]] bool WritePrivateProfileString(
    const std::string& section, const std::string& key, const std::string& value,
    const std::string& path, Durability durability = Durability::kSurvivesPowerLoss);

// Removes one value in the same way. True also when there was none.
[[nodiscard]] bool RemoveProfileValue(const std::string& section, const std::string& key,
                                      const std::string& path, Durability durability);
