#include "standins/server/data/accounts.h"

#include "common/crypto.h"
#include "common/text.h"
#include "standins/server/data/secrets.h"

namespace server {
namespace {

constexpr char kSelectAccounts[] =
    "SELECT id, email, kind, password_hash, team, maintainer, awaits_first_use FROM accounts ";
constexpr char kSelectDevices[] =
    "SELECT account, email, kind, password_hash, team, maintainer, awaits_first_use,"
    " devices.id, guid, name, token, session_key, approved"
    " FROM devices JOIN accounts ON accounts.id = account ";

Account AccountOf(const SqlRow& row) {
  return {row.Number(0),     row.Text(1), static_cast<Account::Kind>(row.Number(2)),
          row.Text(3),       row.Text(4), row.Number(5) != 0,
          row.Number(6) != 0};
}

std::optional<Account> SelectAccount(KeyedDatabase& database, const std::string& condition,
                                     KeyedDatabase::Values values) {
  const auto row = database.QueryOne((kSelectAccounts + condition).c_str(), values);
  return row ? std::optional(AccountOf(*row)) : std::nullopt;
}

std::vector<Device> SelectDevices(KeyedDatabase& database, const std::string& condition,
                                  KeyedDatabase::Values values) {
  std::vector<Device> devices;
  for (const SqlRow& row : database.Query((kSelectDevices + condition).c_str(), values)) {
    devices.push_back({row.Number(7), row.Text(8), row.Text(9), row.Text(10), row.Text(11),
                       row.Number(12) != 0, AccountOf(row)});
  }
  return devices;
}

std::string DigestOf(const std::string& token) { return HexEncode(Sha256(token)); }

}  // namespace

std::optional<Account> Accounts::Find(const std::string& email) const {
  return SelectAccount(database_, "WHERE email = ?", {AsciiLower(email)});
}

bool Accounts::Add(const std::string& email, Account::Kind kind, const std::string& password_hash) {
  return database_.Run(
      "INSERT OR IGNORE INTO accounts (email, kind, password_hash) VALUES (?, ?, ?)",
      {AsciiLower(email), static_cast<int>(kind), password_hash});
}

void Accounts::SetPassword(const Account& account, const std::string& password_hash) {
  const auto kind =
      account.kind == Account::Kind::kSocial ? Account::Kind::kPassword : account.kind;
  database_.Transaction([&] {
    database_.Run("UPDATE accounts SET password_hash = ?, kind = ? WHERE id = ?",
                  {password_hash, static_cast<int>(kind), account.id});
    database_.Run("DELETE FROM devices WHERE account = ? AND NOT approved", {account.id});
  });
}

void Accounts::SetTeam(const Account& account, const std::string& team, bool maintainer) {
  database_.Transaction([&] {
    database_.Run("UPDATE accounts SET team = ?, maintainer = ? WHERE id = ?",
                  {team, maintainer, account.id});
    if (team != account.team) {
      database_.Run("DELETE FROM member_copies WHERE account = ?", {account.id});
    }
  });
}

std::optional<Account> Accounts::FirstAccount(const std::string& email) {
  database_.Run(
      "INSERT INTO accounts (email, kind, password_hash, awaits_first_use)"
      " SELECT ?, ?, '', 1 WHERE NOT EXISTS (SELECT 1 FROM accounts)",
      {AsciiLower(email), static_cast<int>(Account::Kind::kPassword)});
  return SelectAccount(database_, "WHERE awaits_first_use", {});
}

void Accounts::NoteFirstUse(const Account& account) {
  database_.Run("UPDATE accounts SET awaits_first_use = 0 WHERE id = ?", {account.id});
}

Device Accounts::SignIn(const Account& account, const std::string& guid, const std::string& name,
                        const std::string& secret) {
  const std::string token = NewSecret();
  const bool two_factor = account.kind == Account::Kind::kTwoFactor;
  const std::string digest = two_factor ? DigestOf(secret.empty() ? token : secret) : "";
  std::vector<Device> signed_in;
  database_.Transaction([&] {
    database_.Run(
        "INSERT OR IGNORE INTO devices (account, guid, name, token, token_digest, session_key,"
        " approved, secret_digest) VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
        {account.id, guid, name, token, DigestOf(token), NewSecret(), !two_factor, digest});
    signed_in = SelectDevices(database_, "WHERE account = ? AND guid = ? AND secret_digest = ?",
                              {account.id, guid, digest});
  });
  return signed_in.at(0);
}

std::optional<Device> Accounts::DeviceOfToken(const std::string& token) const {
  std::vector<Device> found = SelectDevices(database_, "WHERE token_digest = ?", {DigestOf(token)});
  return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

std::vector<Device> Accounts::DevicesOf(const Account& account) const {
  return SelectDevices(database_, "WHERE account = ? ORDER BY devices.id", {account.id});
}

void Accounts::Rename(const Device& device, const std::string& name) {
  database_.Run("UPDATE devices SET name = ? WHERE id = ?", {name, device.id});
}

void Accounts::Approve(const Device& device) {
  database_.Run("UPDATE devices SET approved = 1 WHERE id = ?", {device.id});
}

void Accounts::SignOut(const Device& device) {
  database_.Run("DELETE FROM devices WHERE id = ?", {device.id});
}

}  // namespace server
