#include "standins/server/commands.h"

#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <iostream>

#include "agent/tscore/tscore.h"
#include "common/places.h"
#include "common/scope_exit.h"
#include "standins/server/data/secrets.h"
#include "standins/server/data/store.h"

namespace server {

const char kUsage[] = R"(usage: ts3server [--folder FOLDER] [COMMAND]
Without a command it serves. FOLDER holds server.ini and server.dat; usually it is
~/Library/Application Support/Tessara3. Passwords come from the terminal or standard input.

  add EMAIL [--two-factor | --social]  makes an account
  password EMAIL                       sets its password
  team EMAIL NAME [--maintainer]       puts it into that team; with the name "" into none
  approve EMAIL [DEVICE]               approves its waiting device, of several the named one
  sign-out EMAIL                       signs it out on all devices
  first-account                        prints the token of LOGIN@localhost, until that is used
  port                                 prints the port; nothing when no server is wanted here
)";

namespace {

using Words = std::vector<std::string>;

std::string ReadLine() {
  std::string line;
  std::getline(std::cin, line);
  return line;
}

std::string ReadUnseen(const char* prompt) {
  termios usual{};
  tcgetattr(STDIN_FILENO, &usual);
  termios silent = usual;
  silent.c_lflag = (silent.c_lflag & ~ECHO) | ECHONL;
  if (tcsetattr(STDIN_FILENO, TCSANOW, &silent) != 0) {
    throw std::runtime_error("the terminal can't hide the password");
  }
  const ScopeExit restore([&] { tcsetattr(STDIN_FILENO, TCSANOW, &usual); });
  std::cerr << prompt;
  return ReadLine();
}

std::string AskForPasswordHash() {
  const bool typed = isatty(STDIN_FILENO);
  const std::string password = typed ? ReadUnseen("Password: ") : ReadLine();
  if (password.empty()) throw std::runtime_error("the password is empty");
  if (typed && ReadUnseen("Again: ") != password) throw std::runtime_error("the two differ");
  return HashPassword(password);
}

// "me@localhost" is one too.
bool IsAddress(const std::string& text) {
  return std::ranges::count(text, '@') == 1 && text.front() != '@' && text.back() != '@' &&
         std::ranges::none_of(text, [](unsigned char c) { return c <= ' '; });
}

Account AccountNamed(Accounts& accounts, const std::string& email) {
  const std::optional<Account> account = accounts.Find(email);
  if (!account) throw std::runtime_error("there is no account " + email);
  return *account;
}

void Add(Accounts& accounts, const Words& words, const std::string& option) {
  const std::string& email = words[0];
  if (!IsAddress(email)) throw std::runtime_error(email + " is no e-mail address");
  const auto kind = option == "--social"       ? Account::Kind::kSocial
                    : option == "--two-factor" ? Account::Kind::kTwoFactor
                                               : Account::Kind::kPassword;
  if (accounts.Find(email) ||
      !accounts.Add(email, kind, kind == Account::Kind::kSocial ? "" : AskForPasswordHash())) {
    throw std::runtime_error("there is an account " + email + " already");
  }
  std::cout << "The account " << email << " is made.\n";
}

void SetPassword(Accounts& accounts, const Words& words, const std::string&) {
  const Account account = AccountNamed(accounts, words[0]);
  accounts.SetPassword(account, AskForPasswordHash());
  std::cout << "The password of " << account.email << " is set.\n";
}

void SetTeam(Accounts& accounts, const Words& words, const std::string& option) {
  const Account account = AccountNamed(accounts, words[0]);
  const std::string& team = words[1];
  const bool maintainer = !option.empty() && !team.empty();
  accounts.SetTeam(account, team, maintainer);
  std::cout << account.email << (maintainer ? " maintains " : " is in ")
            << (team.empty() ? "no team" : "the team " + team)
            << ".\nTessara shows it after the next sign-in.\n";
}

// The name comes from whoever has signed in, and goes to a terminal.
std::string ShownName(const Device& device) {
  std::string name = device.name;
  std::ranges::replace_if(
      name, [](unsigned char c) { return c < ' ' || c > '~'; }, '?');
  return name.empty() ? "a device without a name" : name;
}

void Approve(Accounts& accounts, const Words& words, const std::string&) {
  std::vector<Device> waiting = accounts.DevicesOf(AccountNamed(accounts, words[0]));
  std::erase_if(waiting, [](const Device& device) { return device.approved; });
  if (waiting.empty()) throw std::runtime_error("no device of " + words[0] + " is waiting");
  if (words.size() == 1 && waiting.size() > 1) {
    std::string names;
    for (const Device& device : waiting) names += "\n  " + ShownName(device);
    throw std::runtime_error("several devices of " + words[0] + " are waiting; name one:" + names);
  }
  if (words.size() > 1)
    std::erase_if(waiting, [&](const Device& device) { return ShownName(device) != words[1]; });
  if (waiting.empty()) throw std::runtime_error("no device of that name is waiting");
  if (waiting.size() > 1) {
    throw std::runtime_error(
        "several devices of that name are waiting, and one may be a stranger's"
        " who knows the password. Set another, and they are forgotten");
  }
  accounts.Approve(waiting.front());
  std::cout << "Approved: " << ShownName(waiting.front()) << "\n";
}

void SignOut(Accounts& accounts, const Words& words, const std::string&) {
  for (const Device& device : accounts.DevicesOf(AccountNamed(accounts, words[0]))) {
    accounts.SignOut(device);
    std::cout << "Signed out: " << ShownName(device) << "\n";
  }
}

// The device gets its name when it first asks about the account.
void PrintFirstToken(Accounts& accounts, const Words&, const std::string&) {
  const std::string device = TSCore::QueryDeviceID();
  if (device.empty()) throw std::runtime_error("this device has no id");
  if (const auto account = accounts.FirstAccount(GetUserName() + "@localhost")) {
    std::cout << accounts.SignIn(*account, device, "", "").token << "\n";
  }
}

struct Command {
  std::string_view name;
  size_t arguments, most_arguments;
  std::vector<std::string_view> options;  // At most one of them may be given.
  void (*run)(Accounts&, const Words& arguments, const std::string& option);
};

const Command kCommands[] = {
    {"add", 1, 1, {"--two-factor", "--social"}, Add},
    {"password", 1, 1, {}, SetPassword},
    {"team", 2, 2, {"--maintainer"}, SetTeam},
    {"approve", 1, 2, {}, Approve},
    {"sign-out", 1, 1, {}, SignOut},
    {"first-account", 0, 0, {}, PrintFirstToken},
};

}  // namespace

bool RunCommand(const Settings& settings, const Words& words) {
  if (words == Words{"port"}) {
    if (settings.IsWanted()) std::cout << settings.Port() << "\n";
    return true;
  }
  const auto command = std::ranges::find(kCommands, words.at(0), &Command::name);
  if (command == std::end(kCommands)) return false;
  Words arguments;
  std::string option;
  for (auto word = words.begin() + 1; word != words.end(); ++word) {
    if (!word->starts_with("--")) {
      arguments.push_back(*word);
    } else if (option.empty() && std::ranges::count(command->options, *word)) {
      option = *word;
    } else {
      return false;
    }
  }
  if (arguments.size() < command->arguments || arguments.size() > command->most_arguments)
    return false;
  Store store(settings.DatabasePath());
  command->run(store.accounts, arguments, option);
  return true;
}

}  // namespace server
