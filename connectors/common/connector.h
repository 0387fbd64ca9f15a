#pragma once

#include <atomic>
#include <string>

#include "common/http/proxy.h"
#include "common/http/super_protocol.h"
#include "common/json_object.h"
#include "common/learned_features.h"

// What never changes about a kind of connector. Every connector class has one as `kInfo`.
struct ConnectorInfo {
  const char* types;            // the type keys that it serves, joined by ";"
  const char* module;           // its name in the module text: "webdav"
  PT_AUTH auth_type;            // how a drive signs in
  unsigned long long features;  // before any option changed it
  const char* root_id = "";
};

// What all connectors share. A connector adds GetUserInfo, Connect, GetFileList, GetFileInfo,
// Move, CreateDirectory, Delete, Read and Upload, and replaces the defaults that don't suit it.
// One with threads of its own ends them in its destructor.
class Connector : public SuperProtocol {
 public:
  // Shows the module text to `manager`, which may be null, and keeps the pid that it answers.
  Connector(IProtocolManager* manager, const ConnectorInfo& info);

  // The forms of the plug-in (see forms.h); a connector hides these with its own. An empty text
  // means that there is no such form.
  static std::string AuthForm() { return {}; }
  static std::string OptionForm() { return {}; }

  void Release() override { delete this; }
  void FreeMsg(char* text) override;

  // Reads "option_fields" and the keys of SuperProtocol, and calls the two hooks below.
  AERROR SetOpt(const char* key, const char* value) override;

  // Answered from `info`.
  AERROR GetType(char** out) override;
  AERROR GetRootID(char* buf, int* len) override;
  unsigned long long GetFeature() override {
    return features_ | (sign_in_refused() ? kFeatureSignInRefused : 0) |
           (LineMoves() ? kFeatureLineMoves : 0);
  }

  // sign_in_text(), which Connect must set; FS_NEED_AUTHORIZE before. Has the host store the pid.
  AERROR GetCredential(char* buf, int* len) override;

  // total_space(), of which one byte is used.
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;

  // These call Move and Delete.
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override;
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override;

  // These do nothing and succeed.
  AERROR GetIdentifier(char*, int*) override { return AERROR::SUCCESS; }
  AERROR SetChangesCallback(IFileChanges*) override { return AERROR::SUCCESS; }

  // These answer NOT_SUPPORTED.
  AERROR SetQuota(unsigned long long total, unsigned long long used) override;
  AERROR GetChanges(IFileChanges* sink, char** msg) override;
  AERROR SetFileTime(const char* id, const char* ctime, const char* atime, const char* mtime,
                     _FS_FILE_V2* out, char** msg) override;
  AERROR GetShareableLink(_FS_FILE_V2* record, std::string& link) override;

  // Bytes, from the option "maxtotal"; 2048 TiB without it.
  unsigned long long total_space() const { return total_space_; }

 protected:
  // See kFeatureLineMoves.
  virtual bool LineMoves() const { return false; }

  // Called for every SetOpt, with the key in lower case.
  virtual void OnOption(const std::string& /*key*/, const std::string& /*value*/) {}

  // Called for every entry {"value": ...} of "option_fields", in name order, after "speedlimit",
  // "maxtotal", "contimeout" and "proxy" were taken from it. When it throws, as the conversions of
  // JsonObject and options.h do, only that entry is lost: the others are read all the same.
  virtual void OnOptionField(const std::string& /*name*/, JsonObject& /*entry*/) {}

  // What SetOpt answers when not all could be read.
  virtual AERROR UnreadableOptionsResult() const { return AERROR::SUCCESS; }

  // The options "contimeout" (never 0) and "proxy".
  virtual void OnConnectTimeout(int /*seconds*/) {}
  virtual void OnProxy(const ProxySettings& /*proxy*/) {}

  void SetFeature(unsigned long long bits, bool on);
  void set_total_space(unsigned long long bytes) { total_space_ = bytes; }

 private:
  void ApplyOptionField(const std::string& name, JsonObject& entry);

  const ConnectorInfo info_;
  std::atomic<unsigned long long> features_;
  std::atomic<unsigned long long> total_space_;
};
