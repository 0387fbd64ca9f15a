// The storage's folders, listed a level at a time as the user opens them, and the one chosen.
#pragma once

#include <optional>
#include <vector>

#include "ui/state/state_holder.h"
#include "ui/state/task.h"

namespace ui {

class DriveAddController;

struct RemoteFolderNode {
  QString path() const;  // "/" for the root.
  bool childless() const { return children && children->empty(); }

  int number = 0;  // Its own in the tree. A storage may show one id in two places.
  QString id;
  QString name;
  int depth = 0;
  const RemoteFolderNode* parent = nullptr;
  std::optional<std::vector<RemoteFolderNode*>> children;  // Nothing until it was listed.
  bool expanded = false;
  bool loading = false;
};

// The rows that are shown, from the top.
std::vector<const RemoteFolderNode*> flattenRemoteFolders(const RemoteFolderNode* root);

// One opening of the picker, on the controller's connection.
class RemoteFolderTree : public Observable {
 public:
  explicit RemoteFolderTree(DriveAddController& controller);

  bool loading() const { return nodes_.empty() && !failed_; }
  bool failed() const { return failed_; }  // The root could not be found or listed.
  const RemoteFolderNode* root() const { return nodes_.empty() ? nullptr : nodes_.front().get(); }
  const RemoteFolderNode* selection() const { return selection_; }

  // A folder whose listing fails stays closed, and is asked for again the next time.
  Task<> toggle(int number);
  void select(int number);

 private:
  Task<> loadRoot();
  RemoteFolderNode* add(const QString& id, const QString& name, const RemoteFolderNode* parent);

  DriveAddController& controller_;
  std::vector<std::unique_ptr<RemoteFolderNode>> nodes_;  // By number.
  const RemoteFolderNode* selection_ = nullptr;
  bool failed_ = false;
};

}  // namespace ui
