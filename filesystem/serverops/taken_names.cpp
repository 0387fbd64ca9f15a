#include "filesystem/serverops/taken_names.h"

#include "common/file_list.h"
#include "common/protocol_call.h"
#include "filesystem/serverops/path_op_chain.h"
#include "platform/unicode.h"

namespace {

std::string KeyOf(const std::string& name) { return PathOpChain::MakeKey("", unicodeNFC(name)); }

}  // namespace

TakenNames& TakenNames::Instance() {
  static auto* const names = new TakenNames;  // Uploads may still run while the process exits.
  return *names;
}

bool TakenNames::MayHave(IProtocol_V2& server, const std::string& folder_id,
                         const std::string& name, std::chrono::milliseconds fresh) {
  std::promise<std::unique_ptr<const Names>> answer;
  const platform::TimePoint now = platform::Now();
  std::unique_lock lock(lock_);
  std::erase_if(listings_, [&](const auto& listing) { return listing.second.next <= now; });
  const std::pair<const IProtocol_V2*, std::string> key(&server, folder_id);
  const auto [listing, is_ours] = listings_.try_emplace(key, Listing{.asked = now});
  if (is_ours) listing->second.names = answer.get_future().share();
  const auto names = listing->second.names;
  const platform::TimePoint asked = listing->second.asked;
  lock.unlock();

  if (is_ours) {
    FileList list;
    const AERROR result = CallProtocol(server, nullptr, [&](char** msg) {
      return server.GetFileList(folder_id.c_str(), &list, msg);
    });
    auto found = std::make_unique<Names>();
    for (const auto& item : list.GetFileList()) found->insert(KeyOf(item->name));
    answer.set_value(result == AERROR::SUCCESS ? std::move(found) : nullptr);
    const platform::TimePoint ended = platform::Now();
    lock.lock();
    if (const auto running = listings_.find(key); running != listings_.end())
      running->second.next = ended + 10 * (ended - asked);
  }
  const bool has_come = names.wait_for(asked + fresh - now) == std::future_status::ready;
  if (!has_come || platform::Now() - asked > fresh || !names.get()) return true;
  return names.get()->contains(KeyOf(name));
}

void TakenNames::Forget(const IProtocol_V2& server) {
  std::lock_guard lock(lock_);
  std::erase_if(listings_, [&](const auto& listing) { return listing.first.first == &server; });
}
