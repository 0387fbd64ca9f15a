#pragma once

#include <atomic>

#include "common/json_object.h"
#include "common/protocol.h"

namespace test {

// Signs in only with the right code: no server that the tests can start asks for one.
class SecondFactorConnector final : public IProtocol_V2 {
 public:
  explicit SecondFactorConnector(std::string code) : code_(std::move(code)) {}

  AERROR Connect(IProtocolAuth*, const char* sign_in) override {
    ++attempts;
    const bool right = JsonObject(sign_in).TextAt("values/passphrase/value") == code_;
    return right ? AERROR::SUCCESS : AERROR::MULTI_FACTOR_REQUIRED;
  }

  std::atomic<int> attempts = 0;

 private:
  static constexpr AERROR kNo = AERROR::NOT_SUPPORTED;

  void Release() override {}
  void FreeMsg(char*) override {}
  unsigned long long GetFeature() override { return 0; }
  std::string GetPID() override { return {}; }
  AERROR SetOpt(const char*, const char*) override { return AERROR::SUCCESS; }
  AERROR GetUserInfo(char*, int*) override { return kNo; }
  AERROR GetQuota(unsigned long long*, unsigned long long*) override { return kNo; }
  AERROR SetQuota(unsigned long long, unsigned long long) override { return kNo; }
  AERROR GetType(char**) override { return kNo; }
  AERROR GetFileList(const char*, IFileList*, char**) override { return kNo; }
  AERROR GetChanges(IFileChanges*, char**) override { return kNo; }
  AERROR GetFileInfo(const char*, _FS_FILE_V2*, char**) override { return kNo; }
  AERROR Rename(const char*, const char*, _FS_FILE_V2*, char**) override { return kNo; }
  AERROR Move(const char*, const char*, _FS_FILE_V2*, char**) override { return kNo; }
  AERROR MoveDir(const char*, const char*, _FS_FILE_V2*, char**) override { return kNo; }
  AERROR CreateDirectory(const char*, _FS_FILE_V2*, char**) override { return kNo; }
  AERROR Delete(_FS_FILE_V2*, char**) override { return kNo; }
  AERROR DeleteDirectory(_FS_FILE_V2*, char**) override { return kNo; }
  AERROR Read(const char*, long long, long long, std::shared_ptr<_FS_HANDLE>, IFetchCallback*,
              char**) override {
    return kNo;
  }
  AERROR Upload(const char*, std::shared_ptr<_FS_HANDLE>, ICacheIO*, _FS_FILE_V2*, UPLOAD_FLAG,
                char**) override {
    return kNo;
  }
  AERROR SetFileTime(const char*, const char*, const char*, const char*, _FS_FILE_V2*,
                     char**) override {
    return kNo;
  }
  AERROR GetCredential(char*, int*) override { return kNo; }
  AERROR GetIdentifier(char*, int*) override { return kNo; }
  AERROR GetRootID(char*, int*) override { return kNo; }
  AERROR SetChangesCallback(IFileChanges*) override { return kNo; }
  AERROR SetLocalConfiguration(ILocalConfiguration*) override { return kNo; }
  AERROR GetShareableLink(_FS_FILE_V2*, std::string&) override { return kNo; }

  const std::string code_;
};

}  // namespace test
