#pragma once

#include <system_error>

#include "uninstall/product.h"
#include "uninstall/runner.h"

namespace uninstall {

// Takes commands for the tools of macOS, and does what they mean on Debian: systemd stands for
// launchd, and a desktop entry goes with the bundle. What has no counterpart here fails quietly.
class DebianRunner final : public runner {
 public:
  // `programs` runs Debian's own, and must outlive it.
  DebianRunner(runner& programs, Product product, std::string home)
      : programs_(programs), product_(std::move(product)), home_(std::move(home)) {}

  Outcome Run(const Command& command) override { return Translate({}, command, /*quiet=*/false); }
  Outcome RunQuiet(const Command& command) override { return Translate({}, command, true); }

  // As RemoveAll, and with what stands for that path here.
  std::error_code RemoveUserPath(const std::string& path) const;

 private:
  // `as` goes before each program: nothing for this user, else a call of sudo.
  Outcome Translate(const Command& as, const Command& command, bool quiet);
  Outcome Execute(const Command& as, const Command& command, bool quiet);
  Outcome Launchctl(const Command& as, const Command& command, bool quiet);
  Outcome Unload(const Command& as, const std::string& file);
  Outcome Remove(const Command& as, Command command, bool quiet);
  void RemoveUnits(const std::string& file);
  Outcome RemoveAutostartEntry(const std::string& label) const;
  Outcome RemovePreferences(const std::string& domain) const;
  std::string DesktopFolder(const char* variable, const char* usual) const;

  runner& programs_;
  const Product product_;
  const std::string home_;
};

}  // namespace uninstall
