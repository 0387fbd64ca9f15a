// What a connector calls back in its host. The host owns these objects and keeps them alive for as
// long as the connector may use them; all may be called on any of the connector's threads.
#pragma once

#include "common/aerror.h"
#include "common/records.h"

struct IProtocol_V2;

// Receives a listing.
struct IFileList {
  // Copies the record; ignores a null one.
  virtual AERROR AddFile(const _FS_FILE_V2* file) = 0;

 protected:
  ~IFileList() = default;
};

// Receives the changes made on the server. The callee copies the records.
struct IFileChanges {
  virtual AERROR Added(const char* parent_id, const _FS_FILE_V2* file) = 0;
  // SUCCESS when the host removed the item. `text` may be null.
  virtual AERROR Removed(const char* parent_id, const char* text, char separator, const char* id,
                         const char* name) = 0;
  virtual AERROR Changed(const char* id, const _FS_FILE_V2* file) = 0;
  virtual AERROR Refresh(const char* id) = 0;

 protected:
  ~IFileChanges() = default;
};

// Receives a download, in order, with absolute offsets. An empty piece only says that it goes on.
struct IFetchCallback {
  // A failure ends the download and becomes its result. `written` may be null.
  virtual AERROR FetchWrite(long long offset, const char* data, long length, long* written) = 0;
  // Comes before the bytes, from services that tell of which version they are: the size of the
  // whole file or -1, and a tag that changes with the content or "".
  virtual void FetchVersion(long long /*size*/, const std::string& /*tag*/) {}
  // Comes before that, from services that can tell it: the file's time, as a look-up gives it.
  virtual void FetchTime(const std::string& /*mtime*/) {}
  virtual bool WantsTime() { return false; }  // Else it isn't told where it costs a round trip.

 protected:
  ~IFetchCallback() = default;
};

// The source of an upload.
struct ICacheIO {
  virtual AERROR Read(_READDATA* request) = 0;
  virtual AERROR Write(_WRITEDATA* request) = 0;

 protected:
  ~ICacheIO() = default;
};

// The stored state of the connectors in one host, by connector instance (`pid`).
struct IProtocolManager {
  virtual AERROR CheckValidation(const char* module_text, char* buf, int* len) = 0;
  // With a null key, `value` is a JSON object of several keys.
  virtual AERROR WriteConfiguration(const char* pid, const char* key, const char* value,
                                    bool force) = 0;
  // Buffer convention (text_result.h); FAILED when the key is absent.
  virtual AERROR ReadConfiguration(const char* pid, const char* key, char* buf, int* len) = 0;

 protected:
  ~IProtocolManager() = default;
};

// Takes the manager's place for one connector.
struct ILocalConfiguration {
  virtual AERROR WriteConfiguration(const char* key, const char* value) = 0;
  virtual AERROR ReadConfiguration(const char* key, char* buf, int* len) = 0;

 protected:
  ~ILocalConfiguration() = default;
};

// Renews a sign-in.
struct IProtocolAuth {
  // Fresh tokens, to be given back with FreeBuffer: empty if refused, null if nobody answers.
  virtual char* ValidateCredential(IProtocol_V2* protocol, const char* sign_in_json) = 0;
  virtual void FreeBuffer(char* text) = 0;

 protected:
  ~IProtocolAuth() = default;
};
