#pragma once

#include <QString>
#include <map>
#include <memory>
#include <string>

namespace ui {

// What one session has seen of its drive: the library's records by browser path. Where ids are
// paths, those below a moved folder are wrong, so a record never outlives its folder's.
class RecordCache {
 public:
  struct Node;
  using Children = std::map<QString, std::unique_ptr<Node>>;
  struct Node {
    std::string id;
    std::string json;  // The whole record.
    bool isDir = false;
    bool twin = false;  // It is shown under a number, as its own name is another item's too.
    Children children;
  };

  // Null when it is not known. The root always is, without a record. Valid until the next change.
  const Node* find(const QString& path) const {
    return const_cast<RecordCache*>(this)->findNode(path);
  }

  // These do nothing when the folder concerned is not known.
  void put(const QString& path, std::unique_ptr<Node> node);
  // A `complete` listing also drops the items that it lacks.
  void putListing(const QString& folder, Children listed, bool complete);
  // With all that is below it.
  void forget(const QString& path);

 private:
  Node* findNode(const QString& path);

  Node root_{.isDir = true};
};

}  // namespace ui
