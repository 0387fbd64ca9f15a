#pragma once

#include "common/control/lock_codes.h"
#include "standins/server/tests/account_server.h"

namespace test {

// The real server, with a team that shares one drive. Alice maintains it; Bob is a member.
struct Team {
  static constexpr char kAlice[] = "alice@example.org", kBob[] = "bob@example.org";

  explicit Team(AccountServer::Place place = AccountServer::Place::kEmbedded) : server(place) {
    server.JoinTeam(kAlice, "Sales", /*maintainer=*/true);
    server.JoinTeam(kBob, "Sales");
    drive = server.AddTeamDrive(alice, "TEAM_Docs");
  }

  std::string ChannelOf(const std::string& token) const {
    return token + "/filelock/team/" + std::to_string(drive);
  }
  std::vector<std::string> LockedPaths() const { return server.LockedPaths(alice, drive); }

  AccountServer server;
  const std::string alice = server.NewUser(kAlice), bob = server.NewUser(kBob);  // Their tokens.
  int drive = 0;
};

}  // namespace test
