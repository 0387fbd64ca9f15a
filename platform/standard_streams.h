#pragma once

#include <unistd.h>

#include <initializer_list>

namespace platform {

// Puts /dev/null in the place of those standard streams. On failure errno tells why.
bool SilenceStreams(std::initializer_list<int> streams);

}  // namespace platform
