// Finds the node that a connector's notice names by its server id. One for the process; it keeps no
// node alive. Thread-safe, and its lock is a leaf.
#pragma once

#include <memory>
#include <string>

class File;

namespace node_registry {

// Replaces the node that had the id.
void Add(const std::string& id, std::weak_ptr<File> node, const File* address);
// Only when the id still leads to that node.
void Remove(const std::string& id, const File* address);
std::shared_ptr<File> Find(const std::string& id);
void Clear();

}  // namespace node_registry
