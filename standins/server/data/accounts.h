// Accounts, and the devices on which they are signed in. Nothing is cached: the commands change
// them from another process.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "common/keyed_database.h"

namespace server {

struct Account {
  enum class Kind { kPassword = 0, kTwoFactor = 1, kSocial = 2 };

  long long id = 0;
  std::string email;
  Kind kind = Kind::kPassword;
  std::string password_hash;  // Empty: there is none yet.
  std::string team;           // Empty: in none.
  bool maintainer = false;
  bool awaits_first_use = false;
};

// One account on one device, from its sign-in to its sign-out.
struct Device {
  long long id = 0;
  std::string guid;
  std::string name;
  std::string token;
  std::string session_key;
  bool approved = false;
  Account account;
};

class Accounts {
 public:
  explicit Accounts(KeyedDatabase& database) : database_(database) {}

  // Addresses count without regard to case.
  std::optional<Account> Find(const std::string& email) const;
  // False when the address is taken.
  bool Add(const std::string& email, Account::Kind kind, const std::string& password_hash);
  // A social account becomes one with a password. Devices that await approval are forgotten: they
  // have shown only the old password.
  void SetPassword(const Account& account, const std::string& password_hash);
  void SetTeam(const Account& account, const std::string& team, bool maintainer);

  // Makes that account, without a password, when there is none at all. Answers it until
  // NoteFirstUse, and nothing after that.
  std::optional<Account> FirstAccount(const std::string& email);
  void NoteFirstUse(const Account& account);

  // The same token again for a device that has one. A two-factor account's new one awaits approval,
  // and so does one that comes without the secret of its first sign-in, or has none.
  Device SignIn(const Account& account, const std::string& guid, const std::string& name,
                const std::string& secret);
  std::optional<Device> DeviceOfToken(const std::string& token) const;
  std::vector<Device> DevicesOf(const Account& account) const;
  void Rename(const Device& device, const std::string& name);
  void Approve(const Device& device);
  void SignOut(const Device& device);

 private:
  KeyedDatabase& database_;
};

}  // namespace server
