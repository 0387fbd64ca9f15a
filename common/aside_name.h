// Where a server doesn't rename onto a name that is taken, a drive first renames the old file. This
// is the name under which it waits until its successor is in place; a connector can tell by it that
// a file is being replaced.
#pragma once

#include <string>

std::string MakeAsideName(const std::string& name);
bool IsAsideName(const std::string& name);

// Under which a file is sent that is to get `name` only when it is whole.
std::string MakeDraftName(const std::string& name);
