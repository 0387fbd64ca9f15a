// Brings what a dead mount process left unsent to the keep folder.
#pragma once

#include <string>

namespace tskeep {

// Keeps what lies in <cache_folder>/unsent and can be kept without copying, and answers how many
// files that were. A pair goes only when its line is in the journal; what could not be kept stays
// for the next start. They go under the name of the drive that is configured now. From now on
// this process writes its own records there.
int KeepLeftovers(const std::string& cache_folder);

// The rest, when the keep folder is on another disk, is copied on a thread of its own.
void StartCopyingLeftovers();
// Gives the running copy up and waits for the thread.
void StopCopyingLeftovers();

}  // namespace tskeep
