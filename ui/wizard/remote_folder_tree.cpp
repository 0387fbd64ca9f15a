#include "ui/wizard/remote_folder_tree.h"

#include "ui/log/ts_log.h"
#include "ui/wizard/drive_add_controller.h"

namespace ui {

QString RemoteFolderNode::path() const {
  if (!parent) return "/";
  return (parent->parent ? parent->path() : "") + "/" + name;
}

std::vector<const RemoteFolderNode*> flattenRemoteFolders(const RemoteFolderNode* root) {
  std::vector<const RemoteFolderNode*> rows, waiting;
  if (root) waiting.push_back(root);
  while (!waiting.empty()) {
    const RemoteFolderNode* node = rows.emplace_back(waiting.back());
    waiting.pop_back();
    if (node->expanded && node->children) {
      waiting.insert(waiting.end(), node->children->rbegin(), node->children->rend());
    }
  }
  return rows;
}

RemoteFolderTree::RemoteFolderTree(DriveAddController& controller) : controller_(controller) {
  spawn(loadRoot());
}

Task<> RemoteFolderTree::loadRoot() {
  const QPointer alive(this);
  const auto* connected = controller_.state().in<DriveAddConnected>();
  const QString label = connected ? connected->userInfo.value_or("/") : "/";
  try {
    const QString id = co_await controller_.remoteRootId(this);
    if (alive) spawn(toggle(add(id, label, nullptr)->number));
  } catch (const std::exception& error) {
    TsLog::w("ipc", "원격 루트 폴더를 얻지 못했다", error);
    if (!alive) co_return;
    failed_ = true;
    emit changed();
  }
}

RemoteFolderNode* RemoteFolderTree::add(const QString& id, const QString& name,
                                        const RemoteFolderNode* parent) {
  const RemoteFolderNode node{static_cast<int>(nodes_.size()), id, name,
                              parent ? parent->depth + 1 : 0, parent};
  return nodes_.emplace_back(std::make_unique<RemoteFolderNode>(node)).get();
}

Task<> RemoteFolderTree::toggle(int number) {
  const QPointer alive(this);
  RemoteFolderNode& node = *nodes_.at(number);
  if (node.loading) co_return;
  node.expanded = !node.expanded;
  node.loading = !node.children;
  emit changed();
  if (node.children) co_return;

  std::optional<std::vector<RemoteFolder>> folders;
  try {
    folders = co_await controller_.listRemoteFolders(this, node.id);
  } catch (const std::exception& error) {
    TsLog::w("ipc", "원격 폴더 목록을 얻지 못했다", error);
  }
  if (!alive) co_return;
  node.loading = false;
  if (folders) {
    node.children.emplace();
    for (const auto& [id, name] : *folders) node.children->push_back(add(id, name, &node));
  } else {
    node.expanded = false;
    if (!node.parent) {
      failed_ = true;
      selection_ = nullptr;
    }
  }
  emit changed();
}

void RemoteFolderTree::select(int number) {
  selection_ = nodes_.at(number).get();
  emit changed();
}

}  // namespace ui
