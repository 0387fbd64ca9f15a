// Notices the end of the drives' child processes.
#pragma once

#include <memory>
#include <string>

#include "platform/child_process.h"

class CParentPipe;

namespace ChildMonitor {

// A thread waits for the child's end and then tells the session, which it keeps alive until then.
// False when there is no thread to be had; the child has then been ended.
bool Add(std::shared_ptr<CParentPipe> session, std::shared_ptr<platform::ChildProcess> child);

// Forces off the volume at `path` if its process has died. A living volume is another drive's that
// was mounted there meanwhile, and is left alone; nothing but this tells the two apart.
void ClearDeadVolume(const std::string& path);

}  // namespace ChildMonitor
