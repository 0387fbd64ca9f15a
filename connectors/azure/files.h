#pragma once

#include "connectors/azure/blob.h"

namespace AZUREFILE {

// Azure Files. Shares take the place of containers, directories are real, and a file is overwritten
// in place. Names count without regard to case, by a table of the service's own: only its answers
// tell whether two of them are one file's.
class AzureFile : public AZUREBLOB::AzureBlob {
 public:
  static constexpr ConnectorInfo kInfo = {
      .types = "azure_file_storage",
      .module = "azurefile",
      .auth_type = kAuthForm,
      .features = AzureBlob::kInfo.features & ~kFeatureMoveDropsReplaced,
  };

  explicit AzureFile(IProtocolManager* manager)
      : AzureBlob(manager, kInfo,
                  Endpoint("azure_file", "https://{account}.file.core.windows.net/")) {}

 private:
  static Request FolderRequest(const char* method, const std::string& path);

  AERROR GetFiles(const std::string& path, IFileList& sink) override;
  AERROR LookUp(const std::string& path, bool folder, _CURLRTN& answer) override;
  AERROR MakeFolder(const std::string& path, _CURLRTN& answer) override;
  Request DeleteRequest(const std::string& path, bool folder) const override;
  AERROR DeleteFolder(const std::string& path, bool with_content) override;
  AERROR MoveFolder(const std::string& from, const std::string& to) override;
  AERROR Store(const std::string& path, const Content& content, _CURLRTN& answer) override;
  bool TakesConditions() const override { return false; }
  bool KeepsLastDots() const override { return true; }
  CURLImpl::Headers HeadersFor(const Request& request) const override;

  AERROR ReadDirectory(const std::string& path, std::vector<AZUREBLOB::Entry>& entries);
  AERROR EnumerateDirectory(const std::string& path,
                            const std::function<void(const AZUREBLOB::Entry&)>& visit);
};

}  // namespace AZUREFILE
