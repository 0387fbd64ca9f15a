// Our own declaration of what the connector needs of the MEGA SDK, for builds that don't have the
// SDK. It takes the place of the SDK's header. The connector also compiles with the SDK's own of
// April 2026, but for our addition; the two have never run together.
//
// Pointers that the client's look-ups return, and account details, belong to the caller. Listeners
// are called on the client's threads and must live until their request or transfer has finished.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <semaphore>
#include <string>
#include <utility>
#include <vector>

#include "connectors/mega/sdk/callback_data.h"

namespace mega {

class MegaApi;

struct MegaError {
  int getErrorCode() const { return code; }

  int code = 0;
};

struct MegaNode {
  bool isFile() const { return file; }
  const char* getName() const { return name.c_str(); }
  int64_t getSize() const { return size; }
  int64_t getCreationTime() const { return created; }
  int64_t getModificationTime() const { return modified; }
  MegaNode* copy() { return new MegaNode(*this); }

  std::string handle;  // stays with the node when it is renamed or moved
  std::string name;
  bool file = false;
  int64_t size = 0;
  int64_t created = 0;
  int64_t modified = 0;
};

struct MegaNodeList {
  int size() const { return static_cast<int>(nodes.size()); }
  MegaNode* get(int index) { return &nodes[index]; }

  std::vector<MegaNode> nodes;
};

struct MegaAccountDetails {
  long long getStorageMax() const { return total; }
  long long getStorageUsed() const { return used; }

  long long total = 0;
  long long used = 0;
};

struct MegaRequest {
  const char* getName() const { return name ? name->c_str() : nullptr; }
  MegaAccountDetails* getMegaAccountDetails() const {
    return details ? new MegaAccountDetails(*details) : nullptr;
  }

  std::optional<std::string> name = {};
  std::optional<MegaAccountDetails> details = {};
};

struct MegaTransfer {
  long long getSpeed() const { return speed; }
  long long getTransferredBytes() const { return transferred; }

  long long speed = 0;
  long long transferred = 0;
};

struct MegaProxy {
  void setProxyType(int proxy_type) { type = proxy_type; }
  void setProxyURL(const char* address) { url = address; }
  void setCredentials(const char* name, const char* secret) { user = name, password = secret; }

  int type = 0;
  std::string url, user, password;
};

class MegaLogger {
 public:
  virtual ~MegaLogger() = default;
  virtual void log(const char* time, int loglevel, const char* source, const char* message) = 0;
};

class SynchronousRequestListener {
 public:
  void onRequestFinish(MegaRequest request, MegaError error) {
    request_ = std::move(request);
    error_ = error;
    finished_.release();
  }

  void wait() { finished_.acquire(); }
  MegaError* getError() { return &error_; }
  MegaRequest* getRequest() { return &request_; }

 private:
  std::binary_semaphore finished_{0};
  MegaRequest request_;
  MegaError error_;
};

class SynchronousTransferListener {
 public:
  virtual ~SynchronousTransferListener() = default;

  virtual void onTransferUpdate(MegaApi* api, MegaTransfer* transfer) = 0;
  // False stops the transfer.
  virtual bool onTransferData(MegaApi* api, MegaTransfer* transfer, char* bytes, size_t count) = 0;
  virtual void doOnTransferFinish(MegaApi* api, MegaTransfer* transfer, MegaError* error) = 0;

  void onTransferFinish(MegaApi* api, MegaTransfer* transfer, MegaError* error) {
    error_ = *error;
    doOnTransferFinish(api, transfer, error);
    finished_.release();
  }

  void wait() { finished_.acquire(); }
  MegaError* getError() { return &error_; }

 private:
  std::binary_semaphore finished_{0};
  MegaError error_;
};

// The client. Its end is also that of its transfers.
class MegaApi {
 public:
  using Listener = SynchronousRequestListener;

  virtual ~MegaApi() = default;

  virtual void setLogLevel(int level) = 0;
  virtual void addLoggerObject(MegaLogger* logger) = 0;
  virtual void removeLoggerObject(MegaLogger* logger) = 0;
  virtual void setProxySettings(MegaProxy* settings) = 0;

  virtual void login(const char* user, const char* password, Listener* listener) = 0;
  virtual void multiFactorAuthLogin(const char* user, const char* password, const char* code,
                                    Listener* listener) = 0;
  virtual void fetchNodes(Listener* listener) = 0;
  virtual void getAccountDetails(Listener* listener) = 0;
  virtual void getUserData(Listener* listener) = 0;
  virtual bool isOnline() = 0;

  virtual MegaNode* getRootNode() = 0;
  // Of a folder and a file of that name, the folder.
  virtual MegaNode* getChildNode(MegaNode* parent, const char* name) = 0;
  virtual MegaNodeList* getChildren(MegaNode* parent, int order) = 0;
  virtual void createFolder(const char* name, MegaNode* parent, Listener* listener) = 0;
  virtual void renameNode(MegaNode* node, const char* name, Listener* listener) = 0;
  virtual void moveNode(MegaNode* node, MegaNode* parent, Listener* listener) = 0;
  virtual void remove(MegaNode* node, Listener* listener) = 0;

  virtual void startStreaming(MegaNode* node, int64_t offset, int64_t length,
                              SynchronousTransferListener* listener) = 0;
  // Our addition: an upload whose bytes are pulled through `read`.
  virtual void startUploadTS(const char* name, int64_t size, int64_t mtime, TSReadCallback read,
                             void* context, MegaNode* parent,
                             SynchronousTransferListener* listener) = 0;
};

}  // namespace mega
