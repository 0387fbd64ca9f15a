// Whole files and folders on the local disk. After a failure errno tells why.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

#include "platform/replace_file.h"

// Creates the folder and its missing parents. True also when it is there already.
[[nodiscard]] bool CreateDirectoryRecursively(const std::string& path, mode_t mode = 0755);

std::optional<std::string> ReadWholeFile(const std::string& path);
