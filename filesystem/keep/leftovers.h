// Brings what a dead mount process left unsent to the keep folder.
#pragma once

#include <string>

#include "platform/unique_fd.h"

namespace tskeep {

// Keeps what lies in <cache_folder>/unsent and can be kept without copying, and answers how many
// files that were. A pair goes only when its line is in the journal; what could not be kept stays
// for the next start. They go under the name of the drive that is configured now. From now on
// this process writes its own records there.
int KeepLeftovers(const std::string& cache_folder);

// A thread of its own keeps the strays of the mount point (strays.h), and copies the rest, when the
// keep folder is on another disk.
void StartCopyingLeftovers(platform::UniqueFd bare_folder = {});
// Gives the running copy up and waits for the thread.
void StopCopyingLeftovers();

}  // namespace tskeep
