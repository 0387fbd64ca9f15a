// Folders under /Volumes belong to root, so the privileged helper makes and removes them.
#pragma once

#include <string>

// `name` is one folder name that ends in "_<user>". The helper's answer, 0 or an errno value, or
// kHelperUnreachable. They block for at most 5 s.
int MountPoint_Create(const std::string& name);
int MountPoint_Remove(const std::string& name);
