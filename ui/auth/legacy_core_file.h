// The sign-in that an older interface ("core.dat") or the agent ("tscore.dat") left on the disk, so
// that who updates stays signed in. Nothing here fails: every problem gives nothing.
#pragma once

#include <QProcessEnvironment>
#include <QString>
#include <optional>

namespace ui {

// The key of keys.ini that holds the passphrase of the program that wrote core.dat.
inline constexpr char kLegacyCredentialsPassphrase[] = "core";

struct LegacyCredentials {
  bool operator==(const LegacyCredentials&) const = default;

  std::optional<QString> email;
  QString token;
};

std::optional<QString> resolveLegacyCoreFilePath(const QProcessEnvironment& environment);
std::optional<QString> resolveLegacyAgentCoreFilePath(const QProcessEnvironment& environment);

std::optional<LegacyCredentials> readLegacyCredentials();
// Without `agentPath`, the agent's file beside `path`. It counts only when it names one account.
std::optional<LegacyCredentials> readLegacyCredentialsOrAgentAt(const QString& path,
                                                                std::optional<QString> agentPath);
std::optional<LegacyCredentials> readLegacyCredentialsAt(const QString& path);

}  // namespace ui
