#include "connectors/gdrive/gdrive.h"

#include "common/text_result.h"
#include "connectors/common/form_scripts.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"

namespace GOOGLE {
namespace {
constexpr unsigned long long kUnlimitedSpace = 1ULL << 61;
}

std::string GoogleDrive::OptionForm() {
  const forms::Control options = forms::Group(
      "options", "Options",
      {forms::Checkbox("use_team_drive", "Use team drive", true),
       forms::Checkbox("show_shared", "Show shared file/folders", true),
       forms::Checkbox("usevirtualspace",
                       "Set large enough disk space for unlimited Google TeamDrive"),
       forms::IntegerEdit("maxtotal", "Total size (TB)", "2048", 1).With("enable", false),
       forms::Checkbox("use_get_changes", "Receive changes to files from server", false)});
  return forms::Form()
      .Add(options)
      .Add(forms::Bandwidth())
      .Add(forms::ConnectionTimeout())
      .Script(forms::EnableScript("usevirtualspace", "maxtotal"))
      .Text();
}

GoogleDrive::GoogleDrive(IProtocolManager* manager)
    : OAuthService(manager, kInfo, StoredTokens::kAccess),
      new_ids_(std::bind_front(&GoogleDrive::GenerateIds, this)),
      tracker_(std::bind_front(&GoogleDrive::ReadChanges, this)),
      push_(*this, kInfo.types, tracker_, std::bind_front(&GoogleDrive::StartWatch, this)) {}

void GoogleDrive::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "show_shared") {
    show_shared_ = BoolValue(entry);
  } else if (name == "use_team_drive") {
    use_team_drive_ = BoolValue(entry);
  } else if (name == "use_virtual_space" || name == "usevirtualspace") {
    use_virtual_space_ = BoolValue(entry);
  } else if (name == "use_get_changes") {
    SetFeature(kFeatureReportsChanges, BoolValue(entry));
  }
}

AERROR GoogleDrive::GetRootID(char* buf, int* len) {
  return CopyText(HasVirtualRoot() ? kVirtualRootId : account().root_id, buf, len);
}

AERROR GoogleDrive::GetQuota(unsigned long long* total, unsigned long long* used) {
  if (use_virtual_space_ && total) *total = total_space();
  const AERROR result = OAuthService::GetQuota(use_virtual_space_ ? nullptr : total, used);
  if (used && *used == 0) *used = 1;
  return result;
}

AERROR GoogleDrive::FetchAccount(Account& account, bool first) {
  if (first) {
    account.total = kUnlimitedSpace;
    if (const AERROR result = FetchRoot(account); result != AERROR::SUCCESS) return result;
  }
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("fields", "user,storageQuota");
    return Get(curl, api_ + "/about");
  };
  const auto read = [&](const JsonObject& about) {
    const std::string name = about.GetObject("user/displayName");
    const std::string email = about.GetObject("user/emailAddress");
    account.user = name + " (" + email + ")";
    account.used = about.NumberAt("storageQuota/usage");
    account.total = about.NumberAt("storageQuota/limit", static_cast<long long>(account.total));
    return about.Find("storageQuota/usage") ? AERROR::SUCCESS : AERROR::FAILED;
  };
  return Ask("Process", ask, OnJson(read));
}

// Without the root's own id none of the user's files can be reached.
AERROR GoogleDrive::FetchRoot(Account& account) {
  _FS_FILE_V2 root;
  if (const AERROR result = GetFileInfo("root", &root, nullptr); result != AERROR::SUCCESS) {
    return result;
  }
  account.id = account.root_id = root.id;
  const std::lock_guard lock(mutex_);
  root_item_ = std::move(root);
  return AERROR::SUCCESS;
}

std::string GoogleDrive::FileUrl(const std::string& id) const {
  return api_ + "/files/" + CURLImpl::Escape(id);
}

// Drive denies the existence of items in shared drives to a client that does not say it knows them.
void GoogleDrive::AskFor(CURLImpl& curl, const std::string& fields) {
  curl.AddQuery("supportsAllDrives", "true");
  if (!fields.empty()) curl.AddQuery("fields", fields);
}

}  // namespace GOOGLE
