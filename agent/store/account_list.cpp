#include "agent/store/account_list.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "agent/base/log.h"
#include "agent/store/drive_store.h"
#include "common/files.h"
#include "common/passphrase.h"
#include "common/places.h"
#include "common/text.h"

namespace agent {
namespace {

std::string TokenFile() { return GetSettingsPath("tscore.dat"); }

// A JSON array of texts; empty when there is none.
std::string ReadTokenFile() {
  const auto text = ReadWholeFile(TokenFile());
  if (!text && errno == ENOENT) return "";
  const auto passphrase = text ? GetPassphrase(kAgentTokensPassphrase) : std::nullopt;
  // The next sign-in would write over the accounts in it.
  if (!passphrase) throw std::system_error(errno, std::generic_category(), "tscore.dat");
  return TSCore::Decrypt(Trimmed(*text), *passphrase);
}

}  // namespace

AccountList::AccountList(DriveStore& store, const TSCore::Host& host) : store_(store) {
  const JsonObject tokens = JsonObject::Parse(ReadTokenFile()).value_or(JsonObject());
  for (int i = 0; i < tokens.GetArraySize(); ++i) {
    if (!tokens[i].IsText() || std::string(tokens[i]).empty() || Find(tokens[i])) continue;
    Account& account = *accounts_.emplace_back(std::make_shared<Account>(tokens[i], host));
    account.remember = true;
    store_.LoadAccount(account.core);
  }
}

AccountPtr AccountList::Find(const std::string& token) const {
  for (const AccountPtr& account : All()) {
    if (account->token == token && !account->leaving) return account;
  }
  return nullptr;
}

std::vector<AccountPtr> AccountList::All() const {
  const std::lock_guard lock(mutex_);
  return accounts_;
}

AccountPtr AccountList::Add(const AccountPtr& account,
                            const std::function<bool(const Account&)>& in_the_way) {
  const std::lock_guard lock(mutex_);
  for (const AccountPtr& other : accounts_) {
    if (in_the_way(*other)) return other;
  }
  accounts_.push_back(account);
  return nullptr;
}

void AccountList::Remove(const Account& account) {
  const std::lock_guard lock(mutex_);
  std::erase_if(accounts_, [&](const AccountPtr& other) { return other.get() == &account; });
  WriteTokens();
  store_.ForgetAccount(account.token);
}

void AccountList::Save(const Account& account) {
  const std::lock_guard lock(mutex_);
  if (std::ranges::count(accounts_, &account, &AccountPtr::get) == 0) return;
  // In this order a token on disk always has its user there too.
  const bool remember = account.remember;
  if (remember) store_.SaveAccount(account.core);
  WriteTokens();
  if (!remember) store_.ForgetAccount(account.token);
}

void AccountList::WriteTokens() {
  JsonObject tokens = JsonObject::GetEmptyArray();
  for (const AccountPtr& account : accounts_) {
    if (account->remember) tokens.InsertArrayItem(account->token);
  }
  const std::string text = tokens.ToText(), path = TokenFile();
  if (text == written_tokens_) return;
  bool written = false;
  if (tokens.GetArraySize() == 0) {
    written = unlink(path.c_str()) == 0 || errno == ENOENT;
  } else if (const auto passphrase = GetPassphrase(kAgentTokensPassphrase)) {
    written = ReplaceFile(path, TSCore::Crypt(text, *passphrase), 0600);
  }
  if (!written) TS_LOG(ERROR, kLogAgent, "tscore.dat cannot be written, errno = %d", errno);
  written_tokens_ = written ? text : "";
}

}  // namespace agent
