#include "ui/auth/legacy_core_file.h"

#include <QCryptographicHash>
#include <vector>

#include "common/files.h"
#include "common/passphrase.h"
#include "common/text.h"
#include "common/ts_crypto.h"
#include "ui/prefs/secret_text.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

constexpr char kAgentFile[] = "tscore.dat";

std::optional<QString> inDataFolder(const QProcessEnvironment& environment, const char* name) {
  const QString home = environment.value("HOME");
  if (home.isEmpty()) return std::nullopt;
  return home + "/Library/Application Support/Tessara3/" + name;
}

// The file's bytes under each key that its writer may have made of the passphrase.
std::vector<std::string> decipher(const QString& path, const char* passphrase_name) {
  const std::string text(Trimmed(ReadWholeFile(path.toStdString()).value_or("")));
  const auto passphrase = text.empty() ? std::nullopt : GetPassphrase(passphrase_name);
  if (!passphrase) return {};
  const QByteArray keccak = QCryptographicHash::hash(QByteArray::fromStdString(*passphrase),
                                                     QCryptographicHash::Keccak_256);
  try {
    return {tsDecode(text, *passphrase), tsDecodeWithKey(text, keccak.toStdString())};
  } catch (const TsCryptoException&) {
    return {};
  }
}

std::optional<LegacyCredentials> readRememberedAgentTokenAt(const QString& path) {
  for (const std::string& bytes : decipher(path, kAgentTokensPassphrase)) {
    // Older agents filled the last block with whatever lay in memory.
    const auto list = JsonObject::Parse(bytes.substr(0, bytes.rfind(']') + 1));
    if (!list || !list->IsArray()) continue;
    QStringList tokens;
    for (int i = 0; i < list->GetArraySize(); ++i) {
      if ((*list)[i].IsText()) tokens << displayTextOf((*list)[i]);
    }
    tokens.removeAll("");
    if (tokens.size() != 1) break;
    return LegacyCredentials{std::nullopt, tokens.first()};
  }
  return std::nullopt;
}

}  // namespace

std::optional<QString> resolveLegacyCoreFilePath(const QProcessEnvironment& environment) {
  return inDataFolder(environment, "core.dat");
}

std::optional<QString> resolveLegacyAgentCoreFilePath(const QProcessEnvironment& environment) {
  return inDataFolder(environment, kAgentFile);
}

std::optional<LegacyCredentials> readLegacyCredentials() {
  const auto environment = QProcessEnvironment::systemEnvironment();
  const std::optional<QString> path = resolveLegacyCoreFilePath(environment);
  if (!path) return std::nullopt;
  return readLegacyCredentialsOrAgentAt(*path, resolveLegacyAgentCoreFilePath(environment));
}

std::optional<LegacyCredentials> readLegacyCredentialsOrAgentAt(const QString& path,
                                                                std::optional<QString> agentPath) {
  if (auto credentials = readLegacyCredentialsAt(path)) return credentials;
  const int separator = std::max(path.lastIndexOf('/'), path.lastIndexOf('\\'));
  if (!agentPath && separator < 0) return std::nullopt;
  return readRememberedAgentTokenAt(agentPath.value_or(path.left(separator + 1) + kAgentFile));
}

std::optional<LegacyCredentials> readLegacyCredentialsAt(const QString& path) {
  for (const std::string& bytes : decipher(path, kLegacyCredentialsPassphrase)) {
    const auto object = strictUtf8(bytes) ? JsonObject::Parse(bytes) : std::nullopt;
    const auto token = object ? textOf(*object, "token") : std::nullopt;
    if (token) return LegacyCredentials{textOf(*object, "email"), *token};
  }
  return std::nullopt;
}

}  // namespace ui
