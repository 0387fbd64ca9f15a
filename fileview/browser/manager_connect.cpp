// From the drive's record to the first listing, and the tokens that change afterwards.
#include "browse/placement.h"
#include "common/protocol_call.h"
#include "fileview/browser/file_browser_dlg.h"
#include "fileview/browser/manager.h"
#include "fileview/tree/file_tree_model.h"
#include "widgets/dialogs/prompts.h"
#include "widgets/kit/gui_thread.h"

namespace {

void SetValue(JsonObject& connect_info, const std::string& name, const std::string& value) try {
  if (name.empty()) return;
  JsonObject entry = connect_info["values"][name];
  entry.Insert("id", name);
  entry.Insert("value", value);
} catch (AERROR) {
  // The connector will say what it thinks of such a record.
}

}  // namespace

void FileBrowserManager::DoProtocolConnect() {
  if (closing_.IsStopped()) return;
  connecter_ = std::make_unique<ProtocolConnecter>(core_, drive_["data"]["info"].ToText(), this);
  if (!connecter_->Load()) return FailToConnect(tr("Failed to connect protocol."));
  JsonObject connect_info = connecter_->GetProtocolInfo()["connect_info"].Copy();
  if (AskForCredentials(connect_info)) CreateConnectThead(connect_info);
}

// False when the user gave up, and when a sign-in in the browser is to bring them.
bool FileBrowserManager::AskForCredentials(JsonObject& connect_info) {
  const std::shared_ptr<ProtocolDll> dll = connecter_->GetProtocol();
  std::string account, password, typed_account, typed_password, passphrase;
  QString account_label, password_label;
  dll->GetAccountPwdKeyLabel(account, account_label, password, password_label);
  const int needs =
      NeedAuthInfo(dll->GetAuthType(), connecter_->GetProtocolInfo(), account, password);

  if (needs & NEED_USER_PASSWORD) {
    if (!OVUserPassword::Retrieve(browser_dlg_.get(), account_label, password_label, typed_account,
                                  typed_password))
      return false;
    SetValue(connect_info, account, typed_account);
    SetValue(connect_info, password, typed_password);
  }
  if (needs & NEED_PASSPHRASE) {
    if (!OVPassphrase::Retrieve(browser_dlg_.get(), {}, {}, passphrase)) return false;
    SetValue(connect_info, "passphrase", passphrase);
  }
  if (needs & NEED_OAUTH) {
    oauth_ = dll->MakeOAuth();
    if (!dll->DoOAuth(core_, oauth_, this, false)) {
      TS_LOG(ERROR, kLogQt, "The sign-in for %s did not start", drive_type_.c_str());
      FailToConnect(tr("Failed to connect protocol."));
    }
    return false;
  }
  return true;
}

void FileBrowserManager::AuthComplete(AERROR result) {
  if (result != AERROR::SUCCESS) return FailToConnect(tr("Failed to connect protocol."));
  Post<FBEVENT_SIGNED_IN>(this);
}

void FileBrowserManager::OnSignedIn() {
  if (const auto sign_in = JsonObject::Parse(oauth_->ToJson())) CreateConnectThead(*sign_in);
}

void FileBrowserManager::CreateConnectThead(const JsonObject& connect_info) {
  tree_model_->GetRootItem()->listing = {.asked = true, .running = true};
  Post<FBEVENT_START_LOADING>(this);
  request_threads_.Start([this, connect_info = connect_info.Copy(),
                          root = drive_.TextAt("data/info/mount_info/remote_root")] {
    ConnectAndList(connect_info, root);
    Post<FBEVENT_STOP_LOADING>(this);
  });
}

void FileBrowserManager::FailToConnect(const QString& message) {
  PostError(tr("Connection Fail"), message);
}

void FileBrowserManager::ConnectAndList(const JsonObject& connect_info,
                                        const std::string& remote_root) {
  IProtocol_V2* made = nullptr;
  const int result = connecter_->ConnectProtocol(&made, connect_info);
  if (result == ProtocolConnecter::kCodeRequired)
    return Post<FBEVENT_MULTI_FACTOR>(this, {connect_info});
  if (result != ProtocolConnecter::kConnected)
    return FailToConnect(tr("Failed to connect protocol."));

  const std::shared_ptr<IProtocol_V2> connector = ShareRefObject(made);
  const auto root = remote_root.empty() ? AskRootID(*connector) : remote_root;
  const auto storage = std::make_shared<tsbr::Storage>();
  storage->type = drive_type_;
  storage->notes = upload_notes_;
  storage->protocol = connector;
  // First, since a file whose replacement has been cut off may lack its name.
  tsbr::PutLeftoversRight(*storage, std::nullopt);
  {
    const std::lock_guard lock(connection_mutex_);
    storage_ = storage;
    root_id_ = root.value_or("");
  }
  std::string link;
  const AERROR links = CallProtocol(
      *connector, nullptr, [&](char**) { return connector->GetShareableLink(nullptr, link); });
  Post<FBEVENT_INIT_MENU>(this, {links != AERROR::NOT_SUPPORTED});
  if (!root) return FailToConnect(tr("Failed to get root ID."));

  const AERROR following = CallProtocol(*connector, nullptr, [&](char**) {
    const bool reports = connector->GetFeature() & kFeatureReportsChanges;
    return reports ? connector->SetChangesCallback(this) : AERROR::SUCCESS;
  });
  if (following != AERROR::SUCCESS)
    TS_LOG(WARNING, kLogQt, "Changes are not followed: %s", GetAERRORA(following));

  std::optional<FileRecords> files = ListFolder(*connector, *root);
  if (!files) return FailToConnect(tr("Failed to get file list."));
  SortFileList(*files);
  Post<FBEVENT_INSERT_ROWS>(this, {tree_model_->GetRootItem(), 0, std::move(*files)});
}

// The code is good only once, so it goes no further than into this sign-in.
void FileBrowserManager::OnMultiFactor(const JsonObject& sign_in) {
  const QPointer self(this);
  std::string code;
  if (OVPassphrase::Retrieve(browser_dlg_.get(), tr("Authentication"), tr("2FA Code"), code)) {
    JsonObject with_code = sign_in.Copy();
    SetValue(with_code, "passphrase", code);
    if (!connecter_->Load()) return FailToConnect(tr("Failed to connect protocol."));
    CreateConnectThead(with_code);
  } else if (self) {
    FailToConnect(tr("Failed to connect protocol."));
  }
}

void FileBrowserManager::UpdateInfo(const JsonObject& info) {
  const auto stored = info.Find("info/protocol_info");
  if (!stored) return;
  if (connecter_) connecter_->WriteProtocolInfo(stored->ToText().c_str());
  const std::shared_ptr<IProtocol_V2> connector = protocol();
  for (const char* token : {"access_token", "refresh_token"}) {
    if (!connector || !stored->Find(token)) continue;
    const AERROR result = CallProtocol(*connector, nullptr, [&](char**) {
      return connector->SetOpt(token, std::string((*stored)[token]).c_str());
    });
    if (result != AERROR::SUCCESS)
      TS_LOG(WARNING, kLogQt, "The new %s was not taken: %s", token, GetAERRORA(result));
  }
}

void FileBrowserManager::WriteProtocolInfo(const char* json) {
  if (!json) return;
  PostTo(parent_widget_, [text = QString::fromUtf8(json)](QWidget& host) {
    QMetaObject::invokeMethod(&host, "OnItemSettingsChanged", Q_ARG(QString, text));
  });
}
