#include "filesystem/tree/node_registry.h"

#include <mutex>
#include <unordered_map>

namespace node_registry {
namespace {

struct Entry {
  std::weak_ptr<File> node;
  const File* address;  // Still tells whose entry it is while the node is being destroyed.
};

std::mutex g_lock;
std::unordered_map<std::string, Entry> g_nodes;

}  // namespace

void Add(const std::string& id, std::weak_ptr<File> node, const File* address) {
  std::lock_guard lock(g_lock);
  g_nodes.insert_or_assign(id, Entry{std::move(node), address});
}

void Remove(const std::string& id, const File* address) {
  std::lock_guard lock(g_lock);
  const auto found = g_nodes.find(id);
  if (found != g_nodes.end() && found->second.address == address) g_nodes.erase(found);
}

std::shared_ptr<File> Find(const std::string& id) {
  std::lock_guard lock(g_lock);
  const auto found = g_nodes.find(id);
  return found == g_nodes.end() ? nullptr : found->second.node.lock();
}

void Clear() {
  std::lock_guard lock(g_lock);
  g_nodes.clear();
}

}  // namespace node_registry
