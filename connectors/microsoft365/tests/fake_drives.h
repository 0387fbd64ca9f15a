#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "connectors/tests/fake/service.h"

namespace fake {

// Drives and their items, which are the same in Graph and in the older OneDrive API. The service's
// own tree is the drive kMain. Ids repeat from drive to drive, so a client that forgets the drive
// hits another item.
class Drives : public Service {
 public:
  static constexpr char kMain[] = "b!main";

  // Made when it is first asked for.
  Tree& drive(const std::string& id);
  // What the user of kMain does to see another's folder or file in the own root.
  void AddToMyFiles(const std::string& drive_id, const std::string& path);
  // Of a file of kMain. The service does so with OneNote's, with photos of phones, and with some
  // of Office's.
  void TellWrongSize(const std::string& path, int size);
  // Every delta link handed out so far is answered 410.
  void ExpireDeltaLinks();
  // The real service may refuse an upload piece that carries a token. This one does until told so.
  void TolerateTokenOnPieces();

 protected:
  // `drive_type`: "personal", "business" or "documentLibrary".
  explicit Drives(std::string drive_type);

  // Serves a drive at `pattern` and below; `which` tells which one a request means.
  void RouteDrive(const std::string& pattern, std::function<std::string(const Request&)> which);

  static Response Error(int status, const char* code);
  Value DescribeDrive(const std::string& id) const;
  Value Describe(const std::string& drive_id, const Item& item);
  Response PageOfValues(const Request& request, const std::vector<Value>& all) const;

 private:
  // An item, or with `name` a place in the folder `item` where there may be none yet.
  struct Address {
    std::string drive;
    Item item;
    std::string name = {};
  };
  struct Session {
    Address target;
    std::string received = {};
  };

  Response Serve(const std::string& drive_id, std::string path, const Request& request);
  Address Resolve(const std::string& drive_id, const std::string& start, const std::string& below);
  Item Need(const std::string& drive_id, const std::string& id);
  void CheckFree(const Address& place, const std::string& own_id = "");

  Response Children(const Address& folder, const Request& request);
  Response CreateFolder(const Address& parent, const Request& request);
  Response Update(const Address& at, const Request& request);
  Response Store(const Address& target, std::string content);
  Response OpenSession(const Address& target, const Request& request);
  Response TakePiece(const Request& request);
  Response Delta(const std::string& drive_id, const Request& request);
  Value DescribeChange(const std::string& drive_id, const Item& item);

  const std::string drive_type_;
  std::map<std::string, std::unique_ptr<Tree>> other_drives_;
  std::map<std::string, Session> sessions_;
  int delta_epoch_ = 0;
  bool token_on_pieces_ = false;
};

}  // namespace fake
